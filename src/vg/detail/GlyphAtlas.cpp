#include "vg/detail/GlyphAtlas.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include FT_OUTLINE_H

namespace vg {
namespace {

constexpr std::uint32_t atlas_width = 2048;
constexpr std::uint32_t first_height = 256;
constexpr std::uint32_t max_height = 8192;
/// Above this height, a new frame starts with an empty atlas.
constexpr std::uint32_t comfortable_height = 4096;
/// Pixels around each glyph, so that neighbours don't bleed into it where it is drawn turned or scaled.
constexpr std::uint32_t gap = 1;

/// Blurs rows or columns: `step` leads from one pixel to the next, `next_line` to the next row or column.
void blur_lines(std::vector<float>& pixels, std::size_t length, std::size_t step, std::size_t lines,
                std::size_t next_line, std::span<const float> weights) {
    std::vector<float> line(length);
    for (std::size_t l = 0; l < lines; ++l) {
        float* const at = pixels.data() + l * next_line;
        for (std::size_t i = 0; i < length; ++i) line[i] = at[i * step];
        for (std::size_t i = 0; i < length; ++i) {
            float sum = line[i] * weights[0];
            for (std::size_t k = 1; k < weights.size(); ++k) {
                if (i >= k) sum += line[i - k] * weights[k];
                if (i + k < length) sum += line[i + k] * weights[k];
            }
            at[i * step] = sum;
        }
    }
}

/// The weights of a normal distribution from its middle outwards.
std::vector<float> gaussian(float deviation) {
    std::vector<float> weights(static_cast<std::size_t>(std::ceil(3 * deviation)) + 1);
    float sum = 0;
    for (std::size_t i = 0; i < weights.size(); ++i) {
        const float distance = static_cast<float>(i) / deviation;
        weights[i] = std::exp(-0.5f * distance * distance);
        sum += i == 0 ? weights[i] : 2 * weights[i];
    }
    for (float& weight : weights) weight /= sum;
    return weights;
}

}  // namespace

std::size_t GlyphAtlas::Hash::operator()(const Key& key) const {
    const std::uint64_t packed = std::uint64_t{key.glyph} << 40 | std::uint64_t{key.size_64} << 20 |
                                 std::uint64_t{key.file} << 12 | std::uint64_t{key.subpixel} << 8 | key.blur_4;
    return std::hash<std::uint64_t>()(packed * 0x9E3779B97F4A7C15u);
}

GlyphAtlas::GlyphAtlas() { clear(); }

void GlyphAtlas::clear() {
    glyphs_.clear();
    width_ = atlas_width;
    height_ = first_height;
    pixels_.assign(std::size_t{width_} * height_, 0);
    for (std::uint32_t y = 0; y < 3; ++y) std::fill_n(pixels_.begin() + y * width_, 3, std::uint8_t{255});
    row_x_ = 3 + gap;
    row_y_ = 0;
    row_height_ = 3;
    changed_ = {0, height_};
}

void GlyphAtlas::begin_frame() {
    if (height_ > comfortable_height) clear();
}

GlyphAtlas::Rows GlyphAtlas::take_changed_rows() { return std::exchange(changed_, {}); }

const GlyphAtlas::Glyph& GlyphAtlas::get(const Key& key, FT_Face face) {
    const auto [found, is_new] = glyphs_.try_emplace(key);
    if (is_new) found->second = draw(key, face);
    return found->second;
}

bool GlyphAtlas::place(std::uint32_t width, std::uint32_t height, Glyph& glyph) {
    if (width + gap > width_) return false;
    if (row_x_ + width + gap > width_) {
        row_x_ = 0;
        row_y_ += row_height_ + gap;
        row_height_ = 0;
    }
    std::uint32_t needed = height_;
    while (row_y_ + height + gap > needed) needed *= 2;
    if (needed > max_height) return false;
    if (needed != height_) {
        height_ = needed;
        pixels_.resize(std::size_t{width_} * height_);
        changed_ = {0, height_};
    }
    glyph.x = static_cast<std::uint16_t>(row_x_);
    glyph.y = static_cast<std::uint16_t>(row_y_);
    glyph.width = static_cast<std::uint16_t>(width);
    glyph.height = static_cast<std::uint16_t>(height);
    row_x_ += width + gap;
    row_height_ = std::max(row_height_, height);
    return true;
}

GlyphAtlas::Glyph GlyphAtlas::draw(const Key& key, FT_Face face) {
    Glyph glyph;
    // Light hinting moves outlines up and down only: baselines and x-heights are sharp, letters keep their width.
    if (FT_Set_Char_Size(face, 0, static_cast<FT_F26Dot6>(key.size_64), 72, 72) != 0 ||
        FT_Load_Glyph(face, key.glyph, FT_LOAD_TARGET_LIGHT | FT_LOAD_NO_BITMAP) != 0) {
        return glyph;
    }
    FT_Outline_Translate(&face->glyph->outline, key.subpixel * 64 / subpixel_steps, 0);
    if (FT_Render_Glyph(face->glyph, FT_RENDER_MODE_NORMAL) != 0) return glyph;
    const FT_Bitmap& bitmap = face->glyph->bitmap;
    if (bitmap.width == 0 || bitmap.rows == 0) return glyph;

    const float deviation = static_cast<float>(key.blur_4) / 4;
    const auto margin = static_cast<std::uint32_t>(std::ceil(2.5f * deviation));
    if (!place(bitmap.width + 2 * margin, bitmap.rows + 2 * margin, glyph)) return Glyph{};
    glyph.left = static_cast<std::int16_t>(face->glyph->bitmap_left - static_cast<int>(margin));
    glyph.top = static_cast<std::int16_t>(-face->glyph->bitmap_top - static_cast<int>(margin));
    changed_ = changed_.begin == changed_.end
                   ? Rows{glyph.y, glyph.y + std::uint32_t{glyph.height}}
                   : Rows{std::min<std::uint32_t>(changed_.begin, glyph.y),
                          std::max<std::uint32_t>(changed_.end, glyph.y + std::uint32_t{glyph.height})};

    const auto source_row = [&](std::uint32_t y) {
        return bitmap.buffer + static_cast<std::ptrdiff_t>(y) * bitmap.pitch;
    };
    std::uint8_t* const target = pixels_.data() + std::size_t{glyph.y} * width_ + glyph.x;
    if (key.blur_4 == 0) {
        for (std::uint32_t y = 0; y < bitmap.rows; ++y) {
            std::copy_n(source_row(y), bitmap.width, target + std::size_t{y} * width_);
        }
        return glyph;
    }
    std::vector<float> soft(std::size_t{glyph.width} * glyph.height);
    for (std::uint32_t y = 0; y < bitmap.rows; ++y) {
        std::copy_n(source_row(y), bitmap.width, soft.data() + std::size_t{y + margin} * glyph.width + margin);
    }
    const auto weights = gaussian(deviation);
    blur_lines(soft, glyph.width, 1, glyph.height, glyph.width, weights);
    blur_lines(soft, glyph.height, glyph.width, glyph.width, 1, weights);
    for (std::size_t y = 0; y < glyph.height; ++y) {
        for (std::size_t x = 0; x < glyph.width; ++x) {
            target[y * width_ + x] = static_cast<std::uint8_t>(soft[y * glyph.width + x] + 0.5f);
        }
    }
    return glyph;
}

}  // namespace vg
