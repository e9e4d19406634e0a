#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <vector>

#include "vg/types.h"

/// How a command list keeps its calls: a number for the kind, the call's values, then its text or arrays, all in
/// 32-bit words one after the other.
namespace vg::commands {

struct PushState {};
struct PopState {};
struct Translate {
    float x, y;
};
struct Rotate {
    float radians;
};
struct Scale {
    float x, y;
};
struct SetAlpha {
    float alpha;
};
struct Clip {
    Rect rect;
};
struct ResetClip {};
struct BeginPath {};
struct MoveTo {
    Point to;
};
struct LineTo {
    Point to;
};
struct CubicTo {
    Point control1, control2, to;
};
struct Arc {
    Point center;
    float radius, start, end;
    Turn turn;
};
struct ClosePath {};
struct AddRect {
    Rect rect;
};
struct AddRoundedRect {
    Rect rect;
    float top_left, top_right, bottom_right, bottom_left;
};
struct AddEllipse {
    Point center;
    float radius_x, radius_y;
};
struct Fill {
    Paint paint;
    FillStyle style;
};
struct Stroke {
    Paint paint;
    StrokeStyle style;
};
/// Followed by the positions, the colours and the indices.
struct Triangles {
    std::uint32_t vertex_count, index_count;
};
/// Followed by the text's bytes.
struct Text {
    TextStyle style;
    Point at;
    std::uint32_t length;
};

using All =
    std::tuple<PushState, PopState, Translate, Rotate, Scale, SetAlpha, Clip, ResetClip, BeginPath, MoveTo, LineTo,
               CubicTo, Arc, ClosePath, AddRect, AddRoundedRect, AddEllipse, Fill, Stroke, Triangles, Text>;

template <typename Command, std::size_t I = 0>
constexpr std::uint32_t number_of() {
    if constexpr (std::is_same_v<Command, std::tuple_element_t<I, All>>) {
        return I;
    } else {
        return number_of<Command, I + 1>();
    }
}

constexpr std::size_t words_for(std::size_t bytes) { return (bytes + 3) / 4; }

template <typename Command>
constexpr std::size_t value_words = std::is_empty_v<Command> ? 0 : words_for(sizeof(Command));

inline void append_bytes(std::vector<std::uint32_t>& words, const void* bytes, std::size_t size) {
    if (size == 0) return;
    const std::size_t at = words.size();
    words.resize(at + words_for(size));
    std::memcpy(words.data() + at, bytes, size);
}

template <typename Command>
void append(std::vector<std::uint32_t>& words, const Command& command) {
    static_assert(std::is_trivially_copyable_v<Command>);
    words.push_back(number_of<Command>());
    if constexpr (!std::is_empty_v<Command>) append_bytes(words, &command, sizeof(Command));
}

/// Takes arrays from the words behind a command.
class Payload {
public:
    explicit Payload(const std::uint32_t*& at) : at_(at) {}

    template <typename T>
    std::span<const T> take(std::size_t count) {
        const auto* data = reinterpret_cast<const T*>(at_);
        at_ += words_for(count * sizeof(T));
        return {data, count};
    }

private:
    const std::uint32_t*& at_;
};

/// Calls `visitor(command, payload)` for each command in order. The visitor must take all arrays of Triangles and
/// Text from the payload, or the next command is read from the wrong place.
template <typename Visitor>
void visit(std::span<const std::uint32_t> words, Visitor&& visitor) {
    const std::uint32_t* at = words.data();
    const std::uint32_t* const end = at + words.size();
    const auto call = [&]<typename Command>() {
        Command command;
        if constexpr (!std::is_empty_v<Command>) std::memcpy(static_cast<void*>(&command), at, sizeof(Command));
        at += value_words<Command>;
        Payload payload(at);
        visitor(command, payload);
    };
    while (at != end) {
        const std::uint32_t number = *at++;
        [&]<std::size_t... I>(std::index_sequence<I...>) {
            (void)((number == I && (call.template operator()<std::tuple_element_t<I, All>>(), true)) || ...);
        }
        (std::make_index_sequence<std::tuple_size_v<All>>());
    }
}

}  // namespace vg::commands
