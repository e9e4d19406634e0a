#include "vg/detail/Font.h"

#include <fmt/format.h>
#include <hb-ft.h>

#include <array>

#include "vantrel/common/utf8.h"

namespace vg {
namespace {

/// Names that change all the time, such as a slider's value, must not pile up.
constexpr std::size_t max_kept_texts = 10000;

constexpr char32_t replacement = 0xFFFD;

bool is_mark(char32_t character) {
    const auto category = hb_unicode_general_category(hb_unicode_funcs_get_default(), character);
    return category == HB_UNICODE_GENERAL_CATEGORY_NON_SPACING_MARK ||
           category == HB_UNICODE_GENERAL_CATEGORY_ENCLOSING_MARK;
}

}  // namespace

vantrel::Result<Font> Font::open(FT_Library library, std::string name, std::vector<std::vector<std::byte>> files) {
    const auto error = [&](std::string reason) {
        return vantrel::Error{.context = "font",
                              .message = fmt::format("The font \"{}\" can't be read.", name),
                              .reason = std::move(reason)};
    };
    if (files.empty() || files.size() > 255) return error(fmt::format("{} files", files.size()));

    Font font;
    for (auto& bytes : files) {
        FontFile file;
        file.bytes = std::move(bytes);
        FT_Face face = nullptr;
        const FT_Error code = FT_New_Memory_Face(library, reinterpret_cast<const FT_Byte*>(file.bytes.data()),
                                                 static_cast<FT_Long>(file.bytes.size()), 0, &face);
        if (code != 0) return error(fmt::format("file {}: FreeType error {}", font.files_.size() + 1, code));
        file.face.reset(face);
        if (!FT_IS_SCALABLE(face) || face->units_per_EM == 0) {
            return error(fmt::format("file {} has no outlines", font.files_.size() + 1));
        }
        // The tables come through FreeType, which unpacks WOFF files.
        hb_face_t* tables = hb_ft_face_create(face, nullptr);
        file.shaper.reset(hb_font_create(tables));
        hb_face_destroy(tables);
        hb_font_set_scale(file.shaper.get(), face->units_per_EM, face->units_per_EM);
        font.files_.push_back(std::move(file));
    }
    const FT_Face first = font.file(0);
    font.name_ = std::move(name);
    font.ascender_ = static_cast<float>(first->ascender) / static_cast<float>(first->units_per_EM);
    font.descender_ = -static_cast<float>(first->descender) / static_cast<float>(first->units_per_EM);
    if (font.line_height() <= 0) {
        font.ascender_ = 0.8f;
        font.descender_ = 0.2f;
    }
    return font;
}

std::uint8_t Font::find_file(char32_t character) const {
    for (std::size_t i = 0; i < files_.size(); ++i) {
        if (FT_Get_Char_Index(file(i), character) != 0) return static_cast<std::uint8_t>(i);
    }
    return 0;
}

const ShapedText& Font::shape(std::string_view text) {
    if (const auto found = shaped_.find(text); found != shaped_.end()) return found->second;
    if (shaped_.size() >= max_kept_texts) shaped_.clear();
    return shaped_.emplace(std::string(text), shape_anew(text)).first->second;
}

ShapedText Font::shape_anew(std::string_view text) const {
    std::u32string characters;
    std::vector<std::uint8_t> files;
    std::vector<std::size_t> lengths;
    for (std::size_t at = 0; at < text.size();) {
        auto [character, length] = vantrel::utf8::decode(text, at);
        at += length;
        lengths.push_back(length);
        // A line has no line feeds or tabs: they take a blank's place instead of showing as boxes.
        if (character < 0x20) character = ' ';
        if (character == replacement && FT_Get_Char_Index(file(find_file(replacement)), replacement) == 0) {
            character = '?';
        }
        // An accent belongs to its letter, also where another file has it.
        files.push_back(!files.empty() && is_mark(character) ? files.back() : find_file(character));
        characters.push_back(character);
    }

    // Ligatures would make the width of a text's beginning, and so the place of a text cursor, jump.
    constexpr std::array<hb_feature_t, 3> features = {{
        {HB_TAG('l', 'i', 'g', 'a'), 0, HB_FEATURE_GLOBAL_START, HB_FEATURE_GLOBAL_END},
        {HB_TAG('c', 'l', 'i', 'g'), 0, HB_FEATURE_GLOBAL_START, HB_FEATURE_GLOBAL_END},
        {HB_TAG('c', 'a', 'l', 't'), 0, HB_FEATURE_GLOBAL_START, HB_FEATURE_GLOBAL_END},
    }};
    ShapedText shaped;
    constexpr float not_placed = -1;
    std::vector<float> left_edges(characters.size(), not_placed);
    const std::unique_ptr<hb_buffer_t, decltype(&hb_buffer_destroy)> buffer(hb_buffer_create(), &hb_buffer_destroy);
    for (std::size_t begin = 0, end = 0; begin < characters.size(); begin = end) {
        while (end < characters.size() && files[end] == files[begin]) ++end;
        const FontFile& used = files_[files[begin]];
        hb_buffer_clear_contents(buffer.get());
        hb_buffer_add_utf32(buffer.get(), reinterpret_cast<const std::uint32_t*>(characters.data()),
                            static_cast<int>(characters.size()), static_cast<unsigned>(begin),
                            static_cast<int>(end - begin));
        hb_buffer_guess_segment_properties(buffer.get());
        hb_buffer_set_direction(buffer.get(), HB_DIRECTION_LTR);
        hb_shape(used.shaper.get(), buffer.get(), features.data(), features.size());

        unsigned count = 0;
        const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(buffer.get(), &count);
        const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer.get(), &count);
        const float em = 1 / static_cast<float>(used.face->units_per_EM);
        for (unsigned i = 0; i < count; ++i) {
            float& left_edge = left_edges[infos[i].cluster];
            if (left_edge == not_placed) left_edge = shaped.advance;
            shaped.glyphs.push_back({infos[i].codepoint, files[begin],
                                     shaped.advance + static_cast<float>(positions[i].x_offset) * em,
                                     -static_cast<float>(positions[i].y_offset) * em});
            shaped.advance += static_cast<float>(positions[i].x_advance) * em;
        }
    }

    // An accent drawn with its letter has no place of its own: it counts as behind the letter.
    for (std::size_t i = characters.size(); i-- > 0;) {
        if (left_edges[i] == not_placed) left_edges[i] = i + 1 < characters.size() ? left_edges[i + 1] : shaped.advance;
    }
    shaped.edges.reserve(text.size() + 1);
    for (std::size_t i = 0; i < characters.size(); ++i) {
        shaped.edges.insert(shaped.edges.end(), lengths[i], left_edges[i]);
    }
    shaped.edges.push_back(shaped.advance);
    return shaped;
}

}  // namespace vg
