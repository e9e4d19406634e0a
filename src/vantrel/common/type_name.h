#pragma once

#include <string>
#include <string_view>
#include <typeinfo>

namespace vantrel {

/// The readable name of a mangled one, or the text itself when it is not a mangled name.
std::string demangle(const char* mangled_name);

struct TypeNameStyle {
    /// Smart pointers, containers and resource references keep only their first argument.
    bool first_argument_only = true;
    /// Without `std::` and the job system's namespace.
    bool drop_namespaces = true;
    /// `qf::` for the application's namespace, `vl::` for the engine's.
    bool abbreviate_own_namespaces = true;
    /// `uint16_t` in place of `unsigned short`.
    bool fixed_width_integers = true;
};

/// A shorter form of a demangled name, for logs and the settings help.
std::string pretty_type_name(std::string_view demangled_name, TypeNameStyle style = {});

std::string pretty_type_name(const std::type_info& type);

}  // namespace vantrel
