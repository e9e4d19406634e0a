/*
 * Draws a fixed card of text, shapes, strokes, gradients, images, clipping and transforms into a
 * command list, and makes the image that the card uses. The card is laid out in bands from top to
 * bottom, and the bands below the text begin at 300, 350, 420 and 520. Each of these moves the
 * origin between push_state and pop_state, so its coordinates are local and its changes do not
 * reach the next. The caller creates the image and fonts beforehand and submits the list
 * afterwards.
 */
#include "tests/src/vg/test_card.h"

#include <array>
#include <cmath>
#include <numbers>
#include <vector>

namespace vg {
namespace {

constexpr float pi = std::numbers::pi_v<float>;

// Ten corners, 36 degrees apart, lie in turn on the full and on half the radius. The first angle
// is -pi / 2, and since y grows downwards, that puts the first point straight above the centre.
// The path is left for the caller to fill or stroke.
void star(CommandList& list, float x, float y, float radius) {
    list.begin_path();
    for (int i = 0; i < 10; ++i) {
        const float angle = static_cast<float>(i) * pi / 5 - pi / 2, r = i % 2 == 0 ? radius : radius / 2;
        const float px = x + r * std::cos(angle), py = y + r * std::sin(angle);
        i == 0 ? list.move_to(px, py) : list.line_to(px, py);
    }
    list.close_path();
}

// The path stays open, so that its ends show the caps. Its bends range from blunt to a sharp one
// of about 26 degrees at (80, 25), where the kinds of join differ most.
void zigzag(CommandList& list, float x, float y) {
    list.begin_path();
    list.move_to(x, y + 30);
    list.line_to(x + 20, y);
    list.line_to(x + 40, y + 30);
    list.line_to(x + 80, y + 25);
    list.line_to(x + 50, y + 15);
}

}  // namespace

ImageHandle create_test_image(Context& context) {
    std::vector<std::uint8_t> pixels;
    for (int y = 0; y < 64; ++y) {
        for (int x = 0; x < 64; ++x) {
            const bool line = x % 8 == 0 || y % 8 == 0;
            for (int c = 0; c < 3; ++c) {
                // The three channels follow one cosine, shifted by a third of the width each. Red
                // peaks at the left edge, blue a third of the way across and green at two thirds.
                // The result runs from 0 to 255 and so fits a byte.
                const double wave = std::cos((x / 64.0 + c / 3.0) * 2 * std::numbers::pi);
                pixels.push_back(line ? 0 : static_cast<std::uint8_t>(127.5 + 127.5 * wave));
            }
            pixels.push_back(255);
        }
    }
    return context.create_image(64, 64, pixels);
}

void draw_test_card(CommandList& list, const TestCardParts& parts, bool dark) {
    const Color ground = dark ? 0xFF202020 : 0xFFF0F0F0, ink = dark ? 0xFFE5E5E5 : 0xFF1A1A1A;
    // The ink colour with its alpha replaced by 0x60: in the dark theme, 0xFFE5E5E5 becomes
    // 0x60E5E5E5.
    const Color accent = 0xFF3C78E6, pale = (ink & 0xFFFFFF) | 0x60000000;
    const FontHandle font = parts.fonts.text;
    list.begin_path();
    list.rect(0, 0, test_card_width, test_card_height);
    // The ground has to cover the card right up to its borders, so its edges are not softened.
    list.fill(ground, {.anti_aliased = false});

    // Text: the sizes of the interface, accents, other scripts, icons, kerning, digits.
    float y = 14;
    for (const float size : {11.f, 13.f, 16.f, 19.f, 28.f, 52.f}) {
        list.text({.font = font, .size = size, .color = ink, .vertical = VerticalAlign::Top}, 14, y,
                  "AVATAR To Wave. 0123456789 Übergröße \xF3\xB0\x82\xB6");
        // Rounding keeps each line on a whole unit: the steps are 13, 16, 19, 23, 34 and 62, which
        // takes y from 14 to 181.
        y += std::round(size * 1.2f);
    }
    // The accented e comes once as a letter with a combining accent and once as a single
    // character, to compare the two. The byte FF near the end never occurs in valid UTF-8, so a
    // malformed string is drawn as well.
    list.text({.font = font, .size = 16, .color = ink, .vertical = VerticalAlign::Top}, 14, y,
              "Dvořák, Ελληνικά, Кириллица, e\u0301 = é, Việt Nam, “quotes” – ½ × 3 … fi ffl -> \xFF!");
    y += 20;
    list.text({.font = parts.fonts.monospaced, .size = 16, .color = ink, .vertical = VerticalAlign::Top}, 14, y,
              "x: 0.312713 y: 0.329016 \xF3\xB0\x89\x8F 0O1lI");
    y += 24;
    // A shadow of blurred text beneath, as labels have.
    for (const float blur : {4.f, 0.f}) {
        list.text({.font = font,
                   .size = 19,
                   .color = blur > 0 ? 0xC0000000 : 0xFFFFFFFF,
                   .vertical = VerticalAlign::Top,
                   .blur = blur},
                  14, y, "Text with a soft shadow");
    }
    for (const float blur : {10.f, 0.f}) {
        list.text({.font = font,
                   .size = 40,
                   .color = blur > 0 ? 0xFF28FFFF : 0xFF78FFFF,
                   .horizontal = HorizontalAlign::Center,
                   .vertical = VerticalAlign::Middle,
                   .blur = blur},
                  330, y + 12, "\xF3\xB0\x9B\xA8");
    }

    // Alignment about a cross.
    const auto anchored = [&](float x, float cy, HorizontalAlign h, VerticalAlign v, std::string_view text) {
        list.begin_path();
        // The half unit puts both lines of the cross on the middle of a pixel at a ratio of 1.
        // Each reaches 6.5 to either side of that middle.
        list.move_to(x - 6, cy + 0.5f);
        list.line_to(x + 7, cy + 0.5f);
        list.move_to(x + 0.5f, cy - 6);
        list.line_to(x + 0.5f, cy + 7);
        list.stroke(accent);
        list.text({.font = font, .size = 16, .color = ink, .horizontal = h, .vertical = v}, x, cy, text);
    };
    anchored(620, 30, HorizontalAlign::Left, VerticalAlign::Top, "left, top");
    anchored(760, 30, HorizontalAlign::Center, VerticalAlign::Middle, "centre, middle");
    anchored(880, 30, HorizontalAlign::Right, VerticalAlign::Bottom, "right, bottom");
    anchored(620, 60, HorizontalAlign::Left, VerticalAlign::Baseline, "left, baseline");

    // Shapes, filled and outlined.
    list.push_state();
    list.translate(14, 300);
    list.begin_path();
    list.rect(0, 0, 40, 30);
    list.fill(accent, {.anti_aliased = false});
    list.begin_path();
    // The edges lie a tenth of a unit inside whole pixels, from 50.1 to 89.9 across, so they need
    // blending, unlike those of the rectangle before.
    list.rounded_rect(50.1f, 0.1f, 39.8f, 29.8f, 3);
    list.fill(accent);
    list.begin_path();
    // A stroke of width 1 reaches half a unit to both sides of the path. Starting at 100.5 with a
    // width of 39, it covers 100 to 140 exactly.
    list.rounded_rect(100.5f, 0.5f, 39, 29, 3);
    list.stroke(ink);
    list.begin_path();
    // Four different corner radii, one of them zero. The path outlasts its fill, so the stroke
    // below outlines the same shape.
    list.rounded_rect(150, 0, 40, 30, 15, 0, 8, 2);
    list.fill(accent);
    list.stroke(ink, {.width = 2});
    list.begin_path();
    list.circle(215, 15, 15);
    list.fill(accent);
    list.begin_path();
    list.circle(250, 15, 4);
    list.fill(accent);
    list.stroke(ink);
    list.begin_path();
    list.ellipse(285, 15, 20, 10);
    list.stroke(ink, {.width = 1.5f});
    star(list, 330, 15, 15);
    list.fill(accent, {.shape = Shape::Concave});
    list.stroke(ink);
    star(list, 365, 15, 8);
    list.stroke(ink, {.width = 0.8f});
    // A ring sector, as pie menus have.
    list.begin_path();
    list.arc(420, 30, 12, -pi * 0.9f, -pi * 0.2f);
    // The outer arc runs back in the opposite direction, so the outline goes around the ring
    // sector once and close_path only has to add the second straight side.
    list.arc(420, 30, 30, -pi * 0.2f, -pi * 0.9f, Turn::CounterClockwise);
    list.close_path();
    list.fill(accent, {.shape = Shape::Concave});
    list.stroke(ink);
    // A hole.
    list.begin_path();
    list.rect(470, 0, 50, 30);
    list.circle(485, 15, 8);
    list.rect(500, 8, 14, 14);
    // By the even-odd rule, a point inside two of the outlines is left out. The circle and the
    // small rectangle both lie within the large one and do not overlap, so each makes a hole.
    list.fill(accent, {.shape = Shape::EvenOdd});
    // A triangle that points down.
    list.begin_path();
    list.move_to(536, 10);
    list.line_to(543, 22);
    list.line_to(550, 10);
    list.close_path();
    list.fill(ink);
    list.pop_state();

    // Strokes: joins, caps, widths, translucent bends, curves.
    list.push_state();
    list.translate(14, 350);
    float x = 0;
    for (const Join join : {Join::Mitre, Join::Round, Join::Bevel}) {
        zigzag(list, x + 5, 5);
        // The cap is picked by the number of the join. Renumbering either enumeration changes
        // which pairs are shown.
        list.stroke(pale, {.width = 8, .join = join, .cap = static_cast<Cap>(join)});
        // The same path again, as a thin line along the middle of the wide translucent one.
        list.stroke(ink, {.width = 1});
        x += 100;
    }
    for (const float width : {0.5f, 0.8f, 1.f, 1.25f, 2.f, 3.f}) {
        list.begin_path();
        list.move_to(x, 0.5f);
        list.line_to(x + 20, 40.5f);
        list.move_to(x + 8.5f, 0);
        // At 8.5, a line of width 1 fills one column of pixels exactly, while one of width 2 fills
        // that column and half of each neighbour. The slanted line has no such alignment.
        list.line_to(x + 8.5f, 40);
        list.stroke(ink, {.width = width});
        x += 25;
    }
    list.begin_path();
    list.move_to(x, 40);
    list.cubic_to(x + 40, 40, x + 20, 0, x + 80, 0);
    list.stroke(0x80000000, {.width = 6});
    // The white line covers the middle of the dark one, which leaves a rim of 2 on either side.
    list.stroke(0xFFFFFFFF, {.width = 2});
    list.begin_path();
    list.arc(x + 110, 20, 18, 0, 1.5f * pi);
    list.stroke(ink, {.width = 3});
    list.pop_state();

    // Gradients and images.
    list.push_state();
    list.translate(14, 420);
    list.begin_path();
    list.rect(-10, -10, 140, 100);
    // The gradient's box is the panel drawn next, and the filled rectangle reaches 20 beyond it on
    // all sides to leave room for the shadow. The shadow must come first, or it would darken the
    // panel.
    list.fill(BoxGradient{{10, 10, 100, 60}, 6, 40, dark ? 0xC0000000 : 0x80000000, 0}, {.anti_aliased = false});
    list.begin_path();
    list.rounded_rect(10, 10, 100, 60, 6);
    list.fill(dark ? 0xFF303030 : 0xFFFFFFFF);
    list.begin_path();
    list.circle(180, 40, 38);
    // The outer colour is the accent with an alpha of zero, so the disc fades out without changing
    // its hue. The outer radius of 38 is that of the circle.
    list.fill(RadialGradient{{180, 40}, 8, 38, accent, accent & 0xFFFFFF});
    list.begin_path();
    list.rounded_rect(230, 8, 64, 64, 8);
    list.fill(ImagePattern{parts.image, {230, 8, 64, 64}});
    list.begin_path();
    list.circle(340, 40, 26);
    // The ring covers radii from 20 to 32, so its outer edge just touches the sides of the 64 wide
    // image around the same centre.
    list.stroke(ImagePattern{parts.image, {308, 8, 64, 64}}, {.width = 12});
    list.begin_path();
    list.rect(390, 8, 64, 64);
    list.fill(ImagePattern{parts.image, {390, 8, 64, 64}, 0x30FFFFFF});
    const std::array<Point, 6> corners = {{{470, 10}, {520, 10}, {570, 10}, {470, 30}, {520, 30}, {570, 30}}};
    const std::array<Color, 6> colors = {0xFF0000FF, 0xFF00FF00, 0xFFFF0000, 0xFF0000FF, 0xFF00FF00, 0xFFFF0000};
    // Points 0 to 2 are the upper row and 3 to 5 the lower. Four triangles form two rectangles
    // side by side, and as both rows have the same colours, the blend runs across from red through
    // green to blue.
    const std::array<std::uint16_t, 12> indices = {0, 1, 4, 0, 4, 3, 1, 2, 5, 1, 5, 4};
    list.triangles(corners, colors, indices);
    list.pop_state();

    // Clipping, alpha, turning and stretching.
    list.push_state();
    list.translate(14, 520);
    list.clip({10, 10, 80, 60});
    // The two rectangles have 10 to 60 across and 10 to 70 down in common. The circle reaches
    // beyond that area on all four sides, and the text starts left of it.
    list.clip({0, 0, 60, 100});
    list.begin_path();
    list.circle(50, 40, 45);
    list.fill(accent);
    list.text({.font = font, .size = 28, .color = ink, .vertical = VerticalAlign::Middle}, 0, 40, "clipped");
    list.pop_state();
    list.push_state();
    list.translate(110, 530);
    for (const float alpha : {1.f, 0.5f, 0.25f}) {
        list.set_alpha(alpha);
        list.begin_path();
        list.rect(0, 0, 50, 50);
        list.fill(accent);
        list.text({.font = font, .size = 16, .color = ink, .vertical = VerticalAlign::Middle}, 4, 25, "alpha");
        // The state is not restored between passes, so the shifts add up and the squares start at
        // 0, 60 and 120.
        list.translate(60, 0);
    }
    list.pop_state();
    list.push_state();
    list.translate(340, 560);
    // About 17 degrees. The origin was moved first, and the rectangle and text are centred on it,
    // so they turn about their own middle.
    list.rotate(0.3f);
    list.begin_path();
    list.rounded_rect(-30, -15, 60, 30, 4);
    list.stroke(ink);
    list.text({.font = font,
               .size = 16,
               .color = ink,
               .horizontal = HorizontalAlign::Center,
               .vertical = VerticalAlign::Middle},
              0, 0, "turned");
    list.pop_state();
    list.push_state();
    list.translate(420, 540);
    // Only the height is halved. As the scale follows the translation, the origin stays at (420,
    // 540), while the text's y of 25 comes to 12.5 below it.
    list.scale(1, 0.5f);
    list.text({.font = font, .size = 28, .color = ink, .vertical = VerticalAlign::Middle}, 0, 25, "stretched");
    list.pop_state();
}

}  // namespace vg
