#include "quillfaren/ui/workspaces/FileBrowserState.h"

#include <spdlog/spdlog.h>

#include <algorithm>
#include <nlohmann/json.hpp>

#include "vantrel/common/atomic_file.h"
#include "vantrel/common/read_json.h"

namespace quillfaren::ui::workspaces {

FileBrowserState::FileBrowserState(std::filesystem::path file) : file_(std::move(file)) { load(); }

void FileBrowserState::load() {
    const auto start_afresh = [this](const std::string& reason) {
        spdlog::warn("The file browser starts afresh: {} is damaged. {}", file_.string(), reason);
        if (const auto aside = vantrel::set_damaged_file_aside(file_); !aside) spdlog::warn("{}", aside.error());
    };
    const auto json = vantrel::read_json(file_);
    if (!json) {
        if (json.error().system_error != std::errc::no_such_file_or_directory) start_afresh(json.error().reason);
        return;
    }
    try {
        const auto focussed = json->value("focussed", std::string());
        expanded_ = json->value("expanded", std::vector<std::string>());
        focussed_ = focussed;
    } catch (const nlohmann::json::exception& failure) {
        start_afresh(failure.what());
    }
}

void FileBrowserState::apply(const kiv::FileBrowserEvent& event) {
    using Kind = kiv::FileBrowserEvent::Kind;
    const auto known = std::ranges::find(expanded_, event.path);
    switch (event.kind) {
        case Kind::expanded:
            if (known != expanded_.end()) return;
            expanded_.push_back(event.path);
            break;
        case Kind::collapsed:
            if (known == expanded_.end()) return;
            expanded_.erase(known);
            break;
        case Kind::entered:
            focussed_ = event.path;
            break;
        case Kind::open:
            return;
    }
    save();
}

void FileBrowserState::save() const {
    const nlohmann::json json{{"expanded", expanded_}, {"focussed", focussed_}};
    constexpr int in_one_line = -1;
    const auto text = vantrel::readable_json(json, in_one_line);
    if (const auto written = text ? vantrel::write_file_atomically(file_, *text) : text.error(); !written) {
        spdlog::warn("The file browser's state is not kept. {}", written.error());
    }
}

}  // namespace quillfaren::ui::workspaces
