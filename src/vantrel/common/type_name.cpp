#include "vantrel/common/type_name.h"

#include <cxxabi.h>

#include <array>
#include <cctype>
#include <cstdlib>
#include <memory>
#include <utility>

namespace vantrel {
namespace {

void replace_all(std::string& text, std::string_view from, std::string_view to) {
    for (auto at = text.find(from); at != std::string::npos; at = text.find(from, at + to.size())) {
        text.replace(at, from.size(), to);
    }
}

bool is_name_character(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

/// As `replace_all`, but only where `from` is not part of a longer name.
void replace_words(std::string& text, std::string_view from, std::string_view to) {
    for (auto at = text.find(from); at != std::string::npos; at = text.find(from, at + 1)) {
        const auto end = at + from.size();
        if ((at > 0 && is_name_character(text[at - 1])) || (end < text.size() && is_name_character(text[end])))
            continue;
        text.replace(at, from.size(), to);
        at += to.size();
    }
}

/// `vector<int, std::allocator<int>>` becomes `vector<int>`.
void keep_first_argument(std::string& text, std::string_view template_name) {
    const std::string opening = std::string(template_name) + '<';
    for (auto at = text.find(opening); at != std::string::npos; at = text.find(opening, at + 1)) {
        if (at > 0 && is_name_character(text[at - 1])) continue;
        int depth = 0;
        auto first_end = std::string::npos;
        for (auto i = at + opening.size(); i < text.size(); i++) {
            if (text[i] == '<' || text[i] == '(') depth++;
            if (text[i] == ',' && depth == 0 && first_end == std::string::npos) first_end = i;
            if ((text[i] == '>' || text[i] == ')') && depth-- == 0) {
                if (first_end != std::string::npos) text.erase(first_end, i - first_end);
                break;
            }
        }
    }
}

}  // namespace

std::string demangle(const char* mangled_name) {
    int status = 0;
    const std::unique_ptr<char, decltype(&std::free)> name(abi::__cxa_demangle(mangled_name, nullptr, nullptr, &status),
                                                           &std::free);
    return name ? name.get() : mangled_name;
}

std::string pretty_type_name(std::string_view demangled_name, TypeNameStyle style) {
    std::string text(demangled_name);
    replace_all(text, "std::__cxx11::basic_string<char, std::char_traits<char>, std::allocator<char> >", "std::string");
    if (style.first_argument_only) {
        for (const char* name : {"unique_ptr", "shared_ptr", "weak_ptr", "vector", "ResRef", "WeakResRef"}) {
            keep_first_argument(text, name);
        }
    }
    if (style.drop_namespaces) {
        for (const char* name : {"std::", "__cxx11::", "vantrel::jrs::", "jrs::"}) replace_all(text, name, "");
    }
    if (style.abbreviate_own_namespaces) {
        replace_all(text, "quillfaren::", "qf::");
        replace_all(text, "vantrel::", "vl::");
    }
    if (style.fixed_width_integers) {
        constexpr std::array<std::pair<const char*, const char*>, 8> integers{{{"unsigned char", "uint8_t"},
                                                                               {"signed char", "int8_t"},
                                                                               {"unsigned short", "uint16_t"},
                                                                               {"short", "int16_t"},
                                                                               {"unsigned int", "uint32_t"},
                                                                               {"int", "int32_t"},
                                                                               {"unsigned long", "uint64_t"},
                                                                               {"long", "int64_t"}}};
        for (const auto& [from, to] : integers) replace_words(text, from, to);
    }
    replace_all(text, " >", ">");
    return text;
}

std::string pretty_type_name(const std::type_info& type) { return pretty_type_name(demangle(type.name())); }

}  // namespace vantrel
