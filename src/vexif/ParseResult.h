#pragma once

#include <cstdint>
#include <utility>
#include <variant>

namespace vexif {

/// Why bytes could not be read. The texts are static and may be null.
struct ParseError {
    std::int32_t code = 0;
    const char* message = nullptr;
    const char* detail = nullptr;
};

/// Codes of ParseError.
enum ParseErrorCode : std::int32_t {
    no_buffer = 1,
    out_of_bounds = 2,
    unknown_format = 3,
    damaged_value = 4,
};

/// What was read, or why it could not be. Check before use: `if (!result) … result.error()`.
template <typename T>
class [[nodiscard]] ParseResult {
public:
    ParseResult(const T& value) : state_(std::in_place_index<0>, value) {}
    ParseResult(const ParseError& error) : state_(std::in_place_index<1>, error) {}

    bool has_value() const { return state_.index() == 0; }
    explicit operator bool() const { return has_value(); }

    /// Throws std::bad_variant_access when the result is an error.
    const T& value() const { return std::get<0>(state_); }
    const T& operator*() const { return value(); }
    const T* operator->() const { return &value(); }

    /// Throws std::bad_variant_access when the result is a value.
    const ParseError& error() const { return std::get<1>(state_); }

private:
    std::variant<T, ParseError> state_;
};

}  // namespace vexif
