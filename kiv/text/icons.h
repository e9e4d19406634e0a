#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "kiv/geometry.h"
#include "vg/CommandList.h"
#include "vg/types.h"

/// Small vector icons, which texts show between their words: "\x03lclick\x02 rates the photo".
///
/// The names: "lclick", "rclick", "scroll", "mouse", "move", "move hor", "move ver", "flip", "rotate horizon", "star",
/// "star-f", "filter", "filter-slashed", "key-up(Ctrl)", "key-down(Ctrl)".
namespace kiv {

/// The markers around an icon's name.
inline constexpr char icon_begin = '\x03';
inline constexpr char icon_end = '\x02';

/// Icons drawn by the same function. `draw_named_icon` returns the family of a name. Passing it to the next call with
/// that name saves comparing names.
enum class IconFamily : std::uint8_t {
    none = 0,
    mouse = 1,
    move = 2,
    flip = 3,
    rotate_horizon = 4,
    star = 10,
    filter = 11,
    key = 12,
    unresolved = 255,
};

/// Where and how an icon is drawn.
struct Icon {
    Vector2f center{};
    Vector2f size{};
    vg::Color stroke = 0;
    vg::Color normal = 0;
    vg::Color highlight = 0;
    /// For the labels of key caps.
    vg::FontHandle font{0};
};

/// Returns the icon's family, or `none` for an unknown name: nothing is drawn then.
IconFamily draw_named_icon(vg::CommandList& list, const Icon& icon, std::string_view name,
                           IconFamily family = IconFamily::unresolved);
/// The width of an icon `size` high.
float measure_named_icon(std::string_view name, IconFamily family, float size);

/// The icon's name between its two markers, to be put into a text.
std::string icon_text(std::string_view name);

struct MouseParts {
    bool left = false;
    bool right = false;
    bool wheel = false;
};
/// Highlights some parts of a mouse.
void draw_mouse_icon(vg::CommandList& list, const Icon& icon, MouseParts highlighted);
enum class MoveDirections { all, horizontal, vertical };
void draw_move_icon(vg::CommandList& list, const Icon& icon, MoveDirections directions);
void draw_flip_icon(vg::CommandList& list, const Icon& icon);
void draw_rotate_horizon_icon(vg::CommandList& list, const Icon& icon);
void draw_star_icon(vg::CommandList& list, const Icon& icon, bool filled);
void draw_filter_icon(vg::CommandList& list, const Icon& icon, bool slashed);

struct KeyIcon {
    std::string_view label{};
    bool pressed = false;
};
std::optional<KeyIcon> parse_key_icon(std::string_view name);
void draw_key_icon(vg::CommandList& list, const Icon& icon, KeyIcon key);

/// Glyphs of the file browser.
void draw_dots_glyph(vg::CommandList& list, const Icon& icon);
/// `openness` from 0, closed, to 1.
void draw_folder_glyph(vg::CommandList& list, const Icon& icon, float openness);
/// A plus at `progress` 0 that turns into a minus at 1.
void draw_expander_glyph(vg::CommandList& list, const Icon& icon, float progress);
void draw_screen_glyph(vg::CommandList& list, const Icon& icon);
/// A drive, whose light shines with `activity` from 0 to 1.
void draw_panel_glyph(vg::CommandList& list, const Icon& icon, float activity);

}  // namespace kiv
