#pragma once

#include <fmt/format.h>

#include <string>
#include <vector>

namespace vantrel::BLADE {

/// Texts of several lines, with colours, that go side by side to standard output.
class BLADE_TextColumns {
public:
    /// `width` is in visible characters. A longer line pushes its neighbours aside.
    BLADE_TextColumns(std::size_t columns, std::size_t width) : texts_(columns), width_(width) {}

    template <typename... Arguments>
    void append(std::size_t column, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
        texts_[column] += fmt::format(format, std::forward<Arguments>(arguments)...);
    }

    /// Prints the columns from `first` to before `end`, and empties them.
    void print(std::size_t first = 0, std::size_t end = std::string::npos);

private:
    std::vector<std::string> texts_;
    std::size_t width_;
};

}  // namespace vantrel::BLADE
