#pragma once

#include <concepts>
#include <optional>
#include <type_traits>
#include <utility>
#include <variant>

#include "vantrel/common/Error.h"
#include "vantrel/common/assertion.h"

namespace vantrel {

/// The value of an operation that can fail, or the Error that says why there is none.
template <typename T>
class [[nodiscard]] Result {
public:
    using value_type = T;

    Result(T value) : state_(std::in_place_index<0>, std::move(value)) {}
    Result(Error error) : state_(std::in_place_index<1>, std::move(error)) {}

    /// A result of something that converts to T, such as a unique_ptr to a derived class.
    template <typename U>
    requires(std::convertible_to<U&&, T> && !std::same_as<std::remove_cvref_t<U>, T> &&
             !std::same_as<std::remove_cvref_t<U>, Error> && !std::same_as<std::remove_cvref_t<U>, Result>)
        Result(U&& value)
        : state_(std::in_place_index<0>, std::forward<U>(value)) {}

    bool has_value() const { return state_.index() == 0; }
    explicit operator bool() const { return has_value(); }

    T& value() & {
        VANTREL_ASSERT(has_value(), "The result holds an error.");
        return *std::get_if<0>(&state_);
    }
    const T& value() const& {
        VANTREL_ASSERT(has_value(), "The result holds an error.");
        return *std::get_if<0>(&state_);
    }
    T&& value() && {
        VANTREL_ASSERT(has_value(), "The result holds an error.");
        return std::move(*std::get_if<0>(&state_));
    }

    T& operator*() & { return value(); }
    const T& operator*() const& { return value(); }
    T&& operator*() && { return std::move(*this).value(); }
    T* operator->() { return &value(); }
    const T* operator->() const { return &value(); }

    const Error& error() const {
        VANTREL_ASSERT(!has_value(), "The result holds a value.");
        return *std::get_if<1>(&state_);
    }

private:
    std::variant<T, Error> state_;
};

/// Success, or the Error that says what failed. `return {};` is success.
template <>
class [[nodiscard]] Result<void> {
public:
    using value_type = void;

    Result() = default;
    Result(Error error) : error_(std::move(error)) {}

    bool has_value() const { return !error_; }
    explicit operator bool() const { return has_value(); }

    const Error& error() const {
        VANTREL_ASSERT(error_.has_value(), "The result holds no error.");
        return *error_;
    }

private:
    std::optional<Error> error_;
};

}  // namespace vantrel
