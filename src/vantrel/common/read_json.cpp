#include "vantrel/common/read_json.h"

#include <nlohmann/json.hpp>

#include "vantrel/common/read_file.h"

namespace vantrel {
namespace {

Error json_error(std::string reason) {
    return {.context = "json", .message = "The text cannot be read as JSON.", .reason = std::move(reason)};
}

/// Looks at the punctuation only, so that nothing is built of a text that is refused.
Result<void> check_limits(std::string_view text, const JsonLimits& limits) {
    if (text.size() > limits.size_bytes) {
        return json_error(fmt::format("It has more than {} bytes.", limits.size_bytes));
    }
    std::size_t depth = 0;
    std::size_t value_count = 1;
    bool in_string = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char character = text[i];
        if (character == '"') {
            in_string = !in_string;
        } else if (in_string) {
            if (character == '\\') ++i;
        } else if (character == '[' || character == '{') {
            ++value_count;
            if (++depth > limits.depth) return json_error(fmt::format("It is more than {} levels deep.", limits.depth));
        } else if (character == ']' || character == '}') {
            if (depth > 0) --depth;
        } else if (character == ',') {
            ++value_count;
        }
    }
    if (value_count > limits.value_count) {
        return json_error(fmt::format("It has more than {} values.", limits.value_count));
    }
    return {};
}

}  // namespace

Result<nlohmann::json> parse_json(std::string_view text, const JsonLimits& limits) {
    if (const auto checked = check_limits(text, limits); !checked) return checked.error();
    try {
        return nlohmann::json::parse(text);
    } catch (const nlohmann::json::exception& failure) {
        // The exception quotes the offending piece of the text, however long.
        constexpr std::size_t longest_reason = 300;
        return json_error(std::string{std::string_view{failure.what()}.substr(0, longest_reason)});
    }
}

Result<nlohmann::json> read_json(const std::filesystem::path& path, const JsonLimits& limits) {
    const auto content = read_file(path, limits.size_bytes);
    if (!content) return content.error();
    auto document = parse_json(*content, limits);
    if (document) return document;
    auto error = document.error();
    error.message = fmt::format("Cannot read {}.", path.string());
    return error;
}

Result<std::string> readable_json(const nlohmann::json& document, int indent) {
    auto text = document.dump(indent, ' ', false, nlohmann::json::error_handler_t::replace);
    if (const auto checked = check_limits(text, {}); !checked) {
        return Error{.context = "json",
                     .message = "Nothing is written, since it could not be read again.",
                     .reason = checked.error().reason};
    }
    return text;
}

}  // namespace vantrel
