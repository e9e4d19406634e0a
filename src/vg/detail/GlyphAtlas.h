#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H

#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

namespace vg {

/// Glyphs as coverage, one byte a pixel, side by side in one picture.
class GlyphAtlas {
public:
    struct Key {
        /// Tells font files apart.
        std::uint16_t file = 0;
        std::uint32_t glyph = 0;
        /// Height of the em square in 1/64 pixels.
        std::uint32_t size_64 = 0;
        /// Where the glyph's origin lies within a pixel, in steps of a pixel / subpixel_steps.
        std::uint8_t subpixel = 0;
        /// Standard deviation of the blur in 1/4 pixels.
        std::uint8_t blur_4 = 0;

        bool operator==(const Key&) const = default;
    };

    /// Text looks evenly spaced when glyphs may start at quarters of a pixel.
    static constexpr int subpixel_steps = 4;

    struct Glyph {
        /// Position in the atlas, and size. Without width there is nothing to draw.
        std::uint16_t x = 0, y = 0, width = 0, height = 0;
        /// From the pixel that the glyph's origin lies in to the glyph's upper left corner.
        std::int16_t left = 0, top = 0;
    };

    GlyphAtlas();

    /// Draws the glyph when it isn't there yet. It stays until the next begin_frame().
    const Glyph& get(const Key& key, FT_Face face);

    /// Empties the atlas when it is more than half full. What get() returned before is gone then.
    void begin_frame();

    /// The middle of an area of full coverage.
    static constexpr float white_x = 1.5f, white_y = 1.5f;

    std::uint32_t width() const { return width_; }
    std::uint32_t height() const { return height_; }
    std::span<const std::uint8_t> pixels() const { return pixels_; }

    /// The rows changed since the last call: first and last + 1.
    struct Rows {
        std::uint32_t begin = 0, end = 0;
    };
    Rows take_changed_rows();

private:
    struct Hash {
        std::size_t operator()(const Key& key) const;
    };

    void clear();
    Glyph draw(const Key& key, FT_Face face);
    bool place(std::uint32_t width, std::uint32_t height, Glyph& glyph);

    std::uint32_t width_ = 0, height_ = 0;
    std::vector<std::uint8_t> pixels_{};
    std::unordered_map<Key, Glyph, Hash> glyphs_{};
    /// Glyphs stand in rows: the current one starts at row_y_ and is row_height_ high so far.
    std::uint32_t row_x_ = 0, row_y_ = 0, row_height_ = 0;
    Rows changed_{};
};

}  // namespace vg
