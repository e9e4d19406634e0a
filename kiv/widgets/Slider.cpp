#include "kiv/widgets/Slider.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_keyboard.h>
#include <fmt/format.h>

#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "color/colorimetry.h"
#include "kiv/DrawContext.h"
#include "kiv/color.h"

namespace kiv {

namespace {

std::uint32_t byte_of(float channel) { return static_cast<std::uint32_t>(std::clamp(channel, 0.0F, 1.0F) * 255.0F); }

std::uint32_t rgba(std::uint32_t red, std::uint32_t green, std::uint32_t blue, std::uint32_t alpha) {
    return red | green << 8U | blue << 16U | alpha << 24U;
}

/// How much faster the drag is for the keys held.
float key_factor() {
    const SDL_Keymod held = SDL_GetModState();
    if ((held & SDL_KMOD_LSHIFT) != 0) return 1.5F;
    return (held & SDL_KMOD_LALT) != 0 ? 0.2F : 1.0F;
}

/// Moving the mouse up speeds the drag up, moving it down slows it down.
float vertical_factor(float dy) { return std::max(std::exp(-0.01F * dy) + 0.01F * std::exp(-0.15F * dy * dy), 0.001F); }

}  // namespace

Slider::Slider() : RelativeDragging(static_cast<Component&>(*this)) {
    debug_name = "Slider";
    flags = widget_flags();
    flags.draggable = true;
    flags.rounding = 1;
    listeners.emplace_back([this](const Event& event) { return on_event(event); });
}

void Slider::set_step(float new_step) {
    step = std::max(new_step, 0.0F);
    decimals = step == 1 ? 0 : 2;
}

void Slider::set_companding_power(float power) {
    value_to_position = [power](float fraction) { return std::pow(fraction, 1 / power); };
    position_to_value = [power](float place) { return std::pow(place, power); };
}

float Slider::position_of(float some_value) const {
    if (!has_range()) return 0;
    const float fraction = std::clamp((some_value - min) / (max - min), 0.0F, 1.0F);
    return value_to_position ? value_to_position(fraction) : fraction;
}

std::string Slider::value_text() const {
    std::string text = fmt::format("{:.{}f}", value, std::max(decimals, 0));
    // Shows "-0.00" as "0.00".
    if (text.starts_with('-') && text.find_first_not_of("-0.") == std::string::npos) text.erase(0, 1);
    return text;
}

void Slider::layout(DrawContext& context, LayoutPass pass) {
    const Vector2f padding = context.theme->slider_padding;
    if (pass == LPASS_FIT_WIDTH) {
        size.x = 2 * padding.x + 100;
        layout_min.x = 2 * padding.x + 50;
    } else if (pass == LPASS_FIT_HEIGHT) {
        size.y = layout_min.y = 2 * padding.y + context.font_size_of(*this);
    }
}

void Slider::draw(DrawContext& context) { context.theme->draw_slider(context, *this); }

// Events

bool Slider::on_event(const Event& event) {
    if (event.sdl == nullptr) return false;
    switch (event.sdl->type) {
        case SDL_EVENT_MOUSE_MOTION:
            return dragging() && on_drag(event);
        case SDL_EVENT_MOUSE_BUTTON_DOWN:
            return on_press(event);
        case SDL_EVENT_MOUSE_BUTTON_UP:
            if (event.sdl->button.button != SDL_BUTTON_LEFT || !dragging()) return false;
            end_drag(has_range() ? Vector2f{position_of(value) * size.x, drag_start().y} : drag_start());
            report(true);
            return true;
        case SDL_EVENT_KEY_DOWN:
            return event.sdl->key.scancode == SDL_SCANCODE_BACKSPACE && reset();
        default:
            return false;
    }
}

bool Slider::on_press(const Event& event) {
    const SDL_MouseButtonEvent& button = event.sdl->button;
    if (button.button != SDL_BUTTON_LEFT) return false;
    if (button.clicks == 2) return reset();
    step_remainder_ = 0;
    begin_drag(event, [this, before = value] {
        value = before;
        report(true);
    });
    request_update(true, false);
    return true;
}

bool Slider::on_drag(const Event& event) {
    const Vector2f distance = drag_by(event);
    if (std::abs(distance.x) <= 0.5F) return true;
    const float units = has_range() ? (max - min) / size.x : 0.5F;
    move_by(distance.x * units * key_factor() * drag_speed * vertical_factor(distance.y));
    return true;
}

void Slider::move_by(float amount) {
    if (step > 0) {
        step_remainder_ += amount;
        if (std::abs(step_remainder_) <= step) return;
        const float steps = std::trunc(step_remainder_ / step);
        step_remainder_ -= steps * step;
        value += steps * step;
        if (has_range()) value = std::clamp(value, min, max);
    } else if (has_range()) {
        const float place = std::clamp(position_of(value) + amount / (max - min), 0.0F, 1.0F);
        const float fraction = position_to_value ? position_to_value(place) : place;
        value = min + (max - min) * std::clamp(fraction, 0.0F, 1.0F);
    } else {
        value += amount;
    }
    report(false);
}

bool Slider::reset() {
    if (std::isnan(default_value)) return true;
    value = default_value;
    report(true);
    return true;
}

void Slider::report(bool committed) {
    request_update(true, false);
    if (on_change) on_change(committed, value);
}

// Backgrounds

void Slider::set_background_color_linear_gradient(std::uint32_t at_min, std::uint32_t at_max) {
    background = [at_min, at_max](float place, float /*value*/) { return mix(at_min, at_max, place); };
    gradient_segments = 1;
}

void Slider::set_background_color_temperature_gradient(float alpha, bool reversed) {
    const std::uint32_t warm = rgba(178, 124, 71, byte_of(alpha));
    const std::uint32_t cold = rgba(71, 124, 178, byte_of(alpha));
    set_background_color_linear_gradient(reversed ? cold : warm, reversed ? warm : cold);
}

void Slider::set_background_color_tint_gradient(float alpha) {
    set_background_color_linear_gradient(rgba(71, 178, 71, byte_of(alpha)), rgba(178, 71, 178, byte_of(alpha)));
}

void Slider::set_background_color_contrast(float base, float waves, float amplitude, float alpha) {
    const float whole_waves = std::ceil(waves);
    background = [=](float place, float /*value*/) {
        const float wave = std::sin(std::numbers::pi_v<float> * place * whole_waves);
        const std::uint32_t grey = byte_of(base + amplitude * wave * std::exp(3 * (place - 1)));
        return rgba(grey, grey, grey, byte_of(alpha));
    };
    gradient_segments = static_cast<int>(whole_waves * 8);
}

void Slider::set_background_color_saturation_gradient(float alpha) {
    background = [alpha](float place, float /*value*/) {
        const float saturation = 0.8F / (1 + std::exp(3.5F - 7 * place));
        return hsva_to_rgba8(1.2F * place, saturation, 0.6F + 0.2F * place, alpha);
    };
    gradient_segments = 8;
}

void Slider::set_background_color_oklch_hue_gradient(float alpha) {
    const Eigen::Matrix3d xyz_to_rgb = color::linearSRGBToXYZMatrix().inverse();
    background = [xyz_to_rgb, alpha](float /*position*/, float hue) {
        const double angle = 2 * std::numbers::pi * static_cast<double>(hue);
        const Eigen::Vector3d rgb = xyz_to_rgb * color::oklabToXYZ(0.6, 0.16 * std::cos(angle), 0.16 * std::sin(angle));
        const auto channel = [&](int i) { return byte_of(static_cast<float>(std::sqrt(std::max(rgb[i], 0.0)))); };
        return rgba(channel(0), channel(1), channel(2), byte_of(alpha));
    };
    gradient_segments = 10;
}

}  // namespace kiv
