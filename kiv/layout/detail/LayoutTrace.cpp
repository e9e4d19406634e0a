#include "kiv/layout/detail/LayoutTrace.h"

#include <array>
#include <cstdarg>
#include <cstdio>
#include <string>
#include <string_view>

#include "kiv/Container.h"
#include "kiv/DrawContext.h"

namespace kiv {

namespace {

using Line = std::array<char, 2048>;

constexpr const char* red = "\x1b[31m";
constexpr const char* yellow = "\x1b[33m";
constexpr const char* plain = "\x1b[0m";

}  // namespace

void LayoutTrace::message(int level, const char* format, ...) const {
    if (context_.settings->debug_layout < level) return;
    Line text{};
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text.data(), text.size(), format, arguments);
    va_end(arguments);
    print("Layout", text.data());
}

void LayoutTrace::error(const char* format, ...) const {
    Line text{};
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text.data(), text.size(), format, arguments);
    va_end(arguments);
    print((std::string(red) + "LayoutError" + plain).c_str(), text.data());
}

void LayoutTrace::print(const char* speaker, const char* text) const {
    std::string path = yellow + container_.debug_name + " " + plain;
    for (const Component* ancestor = container_.parent; ancestor != nullptr; ancestor = ancestor->parent) {
        path += "< " + (ancestor->debug_name.empty() ? std::string("?") : ancestor->debug_name) + " ";
    }
    const char* const pass_name = layout_pass_name(pass_) + std::string_view("LPASS_").size();
    std::printf("[%s @ %s] (%s): %s", speaker, pass_name, path.c_str(), text);
}

}  // namespace kiv
