#include "vantrel/common/Error.h"

#include <new>

namespace vantrel {

std::string Error::to_log_string() const {
    std::string text = fmt::format("Error{{{}", context ? context : "");
    if (code != 0) text += fmt::format(", code={}", code);
    if (system_error.value() != 0) {
        text += fmt::format(", system_error={}:{}", system_error.value(), system_error.message());
    }
    if (!message.empty()) text += ", " + message;
    if (!reason.empty()) text += ", reason=" + reason;
    return text + "}";
}

std::string Error::to_string() const {
    std::string text = "Error";
    if (!message.empty()) text += ": " + message;
    if (system_error.value() != 0) {
        text += fmt::format("\nSystem error: {} {}", system_error.value(), system_error.message());
    }
    if (!reason.empty()) text += "\nReason: " + reason;
    return text;
}

std::string describe(const std::exception& exception) {
    return dynamic_cast<const std::bad_alloc*>(&exception) ? "There is not enough memory." : exception.what();
}

void check_pipeline(int result, std::source_location location) {
    if (result == 0) return;
    throw ErrorException(
        Error{.context = "pipeline", .message = "An image pipeline has failed", .code = result, .location = location});
}

}  // namespace vantrel
