#include "quillfaren/settings/settings_help.h"

#include <fmt/format.h>

#include <bit>
#include <cstring>
#include <nlohmann/json.hpp>

#include "quillfaren/settings/EnumSetting.h"

namespace quillfaren {
namespace {

/// MurmurHash3, the 32-bit variant for x86, with seed 0 (Austin Appleby, public domain).
std::uint32_t murmur3(std::string_view bytes) {
    const auto scramble = [](std::uint32_t block) { return std::rotl(block * 0xcc9e2d51u, 15) * 0x1b873593u; };
    std::uint32_t hash = 0;
    std::size_t offset = 0;
    for (; offset + 4 <= bytes.size(); offset += 4) {
        std::uint32_t block = 0;
        std::memcpy(&block, bytes.data() + offset, 4);
        hash = std::rotl(hash ^ scramble(block), 13) * 5 + 0xe6546b64u;
    }
    std::uint32_t tail = 0;
    std::memcpy(&tail, bytes.data() + offset, bytes.size() - offset);
    hash ^= scramble(tail);
    hash ^= static_cast<std::uint32_t>(bytes.size());
    hash = (hash ^ (hash >> 16)) * 0x85ebca6bu;
    hash = (hash ^ (hash >> 13)) * 0xc2b2ae35u;
    return hash ^ (hash >> 16);
}

nlohmann::json describe(const std::string& name, const std::string& display_name, const std::string& help) {
    return {
        {"name", name}, {"display_name", display_name}, {"help", help}, {"hash", fmt::format("{:08x}", murmur3(help))}};
}

}  // namespace

std::string describe_settings(const std::vector<Setting*>& settings) {
    nlohmann::json document;
    for (const auto* setting : settings) {
        auto entry = describe(setting->key, setting->display_name, setting->help);
        if (const auto* choices = dynamic_cast<const EnumSettingI*>(setting)) {
            auto& options = entry["options"] = nlohmann::json::array();
            for (std::size_t i = 0; i < choices->num_options(); ++i) {
                options.push_back(
                    describe(choices->option_name(i), choices->option_display_name(i), choices->option_help(i)));
            }
        }
        document.push_back(std::move(entry));
    }
    return document.dump(2);
}

}  // namespace quillfaren
