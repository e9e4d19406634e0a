#include "sample_photos/scenes.h"

namespace sample_photos {
namespace {

constexpr float pi = 3.14159265f;

float length(float x, float y) { return std::sqrt(x * x + y * y); }

/// Distance to a rectangle given by its middle and half its size.
float box(float x, float y, float half_width, float half_height) {
    const float dx = std::abs(x) - half_width;
    const float dy = std::abs(y) - half_height;
    return length(std::max(dx, 0.0f), std::max(dy, 0.0f)) + std::min(std::max(dx, dy), 0.0f);
}

Color paint(Color below, Color above, float amount) { return mix(below, above, amount); }

}  // namespace

Place chart_patch_center(int index, float aspect) {
    const auto column = static_cast<float>(index % 6);
    const auto row = static_cast<float>(index / 6);
    return {aspect / 2 + (column - 2.5f) * 0.15f, 0.47f + (row - 1.5f) * 0.15f, aspect, 0.0f};
}

Color color_chart(const Place& p) {
    // A wooden table; the chart lies on it with a grey ramp below.
    const float grain = cloud_noise(p.x * 3.0f, p.y * 60.0f + 2.0f * noise(p.x * 2.0f, p.y * 3.0f), 4, 7);
    const float plank = std::abs(fraction(p.y * 4.0f + 0.05f) - 0.5f) * 0.25f;
    Color color = mix(srgb(0x7A5236), srgb(0xB98A5E), grain) * (0.8f + 0.2f * smoothstep(0.0f, 0.004f, 0.125f - plank));

    const float cx = p.x - p.aspect / 2;
    const float shadow = smoothstep(0.05f, -0.01f, box(cx - 0.01f, p.y - 0.515f, 0.48f, 0.405f));
    color = color * (1.0f - 0.6f * shadow);
    color = paint(color, srgb(0x1E1E1E), coverage(box(cx, p.y - 0.5f, 0.48f, 0.405f) - 0.01f, p.pixel));
    for (int i = 0; i < 24; ++i) {
        const Place patch = chart_patch_center(i, p.aspect);
        const float distance =
            box(p.x - patch.x, p.y - patch.y, chart_patch_radius + 0.006f, chart_patch_radius + 0.006f);
        if (distance < p.pixel) {
            return paint(color, srgb(chart_colors[static_cast<std::size_t>(i)]), coverage(distance, p.pixel));
        }
    }
    const float ramp = coverage(box(cx, p.y - 0.84f, 0.441f, 0.03f), p.pixel);
    return paint(color, Color{1, 1, 1} * (0.9f * clamp01(cx / 0.882f + 0.5f)), ramp);
}

Color test_patterns(const Place& p) {
    const float cx = p.x - p.aspect / 2;
    const float cy = p.y - 0.5f;
    Color color = srgb(0xC8C8C8);
    const auto ink = [&](float amount) { color = paint(color, srgb(0x141414), amount); };

    // Five star targets; towards the middle the rays get finer than any sensor resolves.
    const float corner_x = p.aspect / 2 - 0.18f;
    const float stars[5][3] = {{0, 0, 0.3f},
                               {-corner_x, -0.32f, 0.15f},
                               {corner_x, -0.32f, 0.15f},
                               {-corner_x, 0.32f, 0.15f},
                               {corner_x, 0.32f, 0.15f}};
    for (const auto& [x, y, radius] : stars) {
        const float r = length(cx - x, cy - y);
        if (r > radius) continue;
        const float angle = std::atan2(cy - y, cx - x) * 72.0f / (2.0f * pi);
        const float ray = std::abs(fraction(angle) - 0.5f) - 0.25f;  // in ray widths
        const float width = 2.0f * pi * r / 72.0f;
        ink(width < 2.0f * p.pixel ? 0.5f : coverage(ray * width, p.pixel));
    }
    // Line pairs that get finer to the right, upright above and lying below.
    const float band = std::abs(cx) < 0.3f ? std::abs(std::abs(cy) - 0.4f) : 1.0f;
    if (band < 0.05f) {
        const float step = floor_of((cx + 0.3f) / 0.1f);
        const float period = 0.012f / std::pow(1.6f, step);
        const float along = cy < 0.0f ? p.x : p.y;
        ink(clamp01(0.5f + 0.5f * std::sin(2.0f * pi * along / period) * std::min(2.0f, period / p.pixel / 2.0f)));
    }
    // Saturated edges, where demosaicing errs most.
    const float edge = box(std::abs(cx) - 0.4f * p.aspect / 1.5f, cy, 0.045f, 0.1f);
    const std::uint32_t pairs[4] = {0xD02020, 0x2040D0, 0x20A040, 0xE0C020};
    const auto stripe = static_cast<std::size_t>(clamp01((cy + 0.1f) / 0.2f) * 3.99f);
    return paint(color, srgb(pairs[(stripe + (cx > 0.0f ? 1u : 0u)) % 4]), coverage(edge, p.pixel));
}

namespace {

struct Landscape {
    Color zenith;
    Color horizon;
    Color sun;
    float sun_x;
    float sun_y;
    Color near_hill;
    Color cloud;
    Color light;
};

float ridge_height(float x, int layer) {
    const auto k = static_cast<float>(layer);
    float height = 0.0f;
    float weight = 0.5f;
    for (float scale = 1.1f + 0.5f * k; weight > 0.004f; scale *= 2.0f, weight *= 0.47f) {
        const float at = x * scale + 5.0f * k;
        const float cell = floor_of(at);
        const float in_cell = at - cell;
        const float t = in_cell * in_cell * (3.0f - 2.0f * in_cell);
        const float value = mix(random_at(cell, k, 17), random_at(cell + 1, k, 17), t);
        height += weight * (1.0f - std::abs(2.0f * value - 1.0f));
    }
    return height;
}

Color sky(const Landscape& land, float x, float y) {
    Color color = mix(land.zenith, land.horizon, smoothstep(0.0f, 0.6f, y));
    const float to_sun = length(x - land.sun_x, y - land.sun_y);
    color = color + land.sun * (0.35f / (1.0f + 60.0f * to_sun * to_sun)) +
            land.sun * (60.0f * smoothstep(0.034f, 0.028f, to_sun));
    const float depth = 0.12f / (0.62f - std::min(y, 0.55f));
    const float puff = cloud_noise(x * 2.5f, y * 9.0f * depth + 3.0f, 6, 3);
    const float lit = cloud_noise(x * 2.5f + 0.15f * (land.sun_x - x), y * 9.0f * depth + 2.9f, 4, 3);
    return paint(color, land.cloud * (0.75f + 1.6f * clamp01(puff - lit + 0.2f)),
                 0.85f * smoothstep(0.5f, 0.72f, puff));
}

Color land_above_water(const Landscape& land, float x, float y, float pixel) {
    constexpr float shore = 0.66f;
    Color color{};
    bool hidden = false;
    // The nearest hill that covers the place decides; farther ones fade into the colour of the horizon.
    for (int layer = 0; layer < 5 && !hidden; ++layer) {
        const auto distance = static_cast<float>(layer) / 4.0f;
        const float top =
            shore + 0.015f - (0.035f + 0.42f * distance * distance + 0.1f * distance) * ridge_height(x, 4 - layer);
        float trees = 0.0f;
        if (layer < 2) {
            const float width = layer == 0 ? 0.012f : 0.006f;
            const float tree = floor_of(x / width);
            const float size = (0.5f + random_at(tree, 0, 5)) * width * 2.4f;
            trees = size * (1.0f - 1.8f * std::abs(fraction(x / width) - 0.5f));
        }
        const float inside = coverage(top - trees - y, pixel);
        if (inside < 0.5f) continue;
        // Rock faces turned to the sun are bright, the others dark. Snow lies high up, but not on the steepest.
        const auto seed = static_cast<std::uint32_t>(300 + layer);
        const float across = x * 9.0f + 5.0f * y;
        const float relief = cloud_noise(across, y * 11.0f, 6, seed) - cloud_noise(across + 0.09f, y * 11.0f, 5, seed);
        const float height = clamp01((shore - y) / 0.42f);
        const Color wood = land.near_hill * (0.55f + 0.5f * noise(x * 160.0f, y * 240.0f, seed));
        const Color stone = mix(land.near_hill, Color{0.3f, 0.27f, 0.24f}, 0.75f);
        Color rock = mix(wood, stone, smoothstep(0.2f, 0.5f, height + relief));
        rock = paint(rock, Color{0.95f, 0.97f, 1.0f}, smoothstep(0.52f, 0.72f, height - 1.5f * std::abs(relief)));
        rock = rock * land.light * clamp01(0.55f + 5.5f * relief);
        color = mix(rock, land.horizon * 0.75f, 0.62f * distance * (0.55f + 0.7f * y));
        hidden = true;
    }
    return hidden ? color : sky(land, x, y);
}

Color landscape(const Landscape& land, const Place& p) {
    constexpr float shore = 0.66f;
    if (p.y < shore) return land_above_water(land, p.x, p.y, p.pixel);
    const float depth = (p.y - shore) / (1.0f - shore);
    const float wave = cloud_noise(p.x * 9.0f, 4.0f / (depth + 0.06f), 3, 11) - 0.5f;
    const float mirrored = shore - (p.y - shore) * 1.25f + wave * 0.11f * depth;
    const Color reflection =
        land_above_water(land, p.x + wave * 0.05f * depth, std::min(mirrored, shore - 0.002f), p.pixel);
    const Color clear = mix(land.near_hill, land.zenith, 0.4f) * 0.25f;
    Color water = mix(reflection * 0.72f, clear, 0.1f + 0.5f * depth);
    // Stones on the near shore.
    const float stones =
        cloud_noise(p.x * 16.0f, p.y * 34.0f, 4, 23) + 2.6f * (p.y - 0.98f) + 0.5f * (noise(p.x * 2.0f, 1.0f) - 0.5f);
    const Color stone = mix(srgb(0x4A4640), srgb(0x9A9284), cloud_noise(p.x * 60.0f, p.y * 90.0f, 4, 29));
    return paint(water, stone * land.horizon, smoothstep(0.52f, 0.55f, stones));
}

}  // namespace

Color mountain_lake(const Place& p) {
    static constexpr Landscape noon{srgb(0x2D62A8), srgb(0xBFD4E6),           Color{1.0f, 0.97f, 0.9f}, 1.12f, 0.13f,
                                    srgb(0x3D5238), Color{1.5f, 1.5f, 1.52f}, Color{1.5f, 1.45f, 1.35f}};
    return landscape(noon, p);
}

Color mountain_sunset(const Place& p) {
    static constexpr Landscape sunset{
        srgb(0x31426E), srgb(0xF2A35E), Color{1.0f, 0.62f, 0.28f}, 0.55f,
        0.36f,          srgb(0x2A2530), Color{0.95f, 0.42f, 0.3f}, Color{1.6f, 0.75f, 0.45f}};
    return landscape(sunset, p);
}

Color fruit(const Place& p) {
    // Balls on a table in the light of a window from the left, seen slightly from above. Units of the upright picture.
    struct Ball {
        float x, y, z, radius;
        Color skin;
        Color blush;
        float gloss;
    };
    static constexpr Ball balls[] = {
        {-0.17f, 0.145f, 0.02f, 0.145f, srgb(0xE07B1A), srgb(0xEFA030), 0.5f},
        {0.13f, 0.13f, -0.02f, 0.13f, srgb(0xA31621), srgb(0xD9A441), 1.0f},
        {0.0f, 0.09f, -0.24f, 0.09f, srgb(0xE8C81E), srgb(0xF0DC60), 0.6f},
        {0.22f, 0.065f, -0.25f, 0.065f, srgb(0x3B1E4F), srgb(0x6A4A86), 0.8f},
        {-0.23f, 0.06f, -0.27f, 0.06f, srgb(0x6E9B23), srgb(0xA9C84A), 0.9f},
        {0.0f, 0.32f, 0.05f, 0.125f, srgb(0x7FA32B), srgb(0xC9C04A), 0.9f},
    };
    constexpr float light[3] = {-0.62f, 0.62f, -0.48f};

    const float u = (p.x - p.aspect / 2) * 0.95f;
    const float v = (0.56f - p.y) * 0.95f;
    const float scale = 1.0f / std::sqrt(u * u + (v - 0.42f) * (v - 0.42f) + 1.54f * 1.54f);
    const float ray[3] = {u * scale, (v - 0.42f) * scale, 1.54f * scale};
    const float eye[3] = {0.0f, 0.62f, -1.75f};

    float nearest = 1e9f;
    const Ball* hit = nullptr;
    float rim = 1.0f;
    for (const auto& ball : balls) {
        const float to[3] = {ball.x - eye[0], ball.y - eye[1], ball.z - eye[2]};
        const float along = to[0] * ray[0] + to[1] * ray[1] + to[2] * ray[2];
        const float miss = std::sqrt(std::max(0.0f, to[0] * to[0] + to[1] * to[1] + to[2] * to[2] - along * along));
        if (miss > ball.radius) continue;
        const float distance = along - std::sqrt(ball.radius * ball.radius - miss * miss);
        if (distance < nearest) {
            nearest = distance;
            hit = &ball;
            rim = smoothstep(0.0f, 2.5f * p.pixel, ball.radius - miss);
        }
    }

    const auto occlusion = [&](const float* at, const Ball* self) {
        float open = 1.0f;
        for (const auto& ball : balls) {
            if (&ball == self) continue;
            const float to[3] = {ball.x - at[0], ball.y - at[1], ball.z - at[2]};
            const float along = to[0] * light[0] + to[1] * light[1] + to[2] * light[2];
            const float squared = to[0] * to[0] + to[1] * to[1] + to[2] * to[2];
            open *= 1.0f - 0.55f * ball.radius * ball.radius / std::max(squared, ball.radius * ball.radius);
            if (along <= 0.0f) continue;
            const float miss = std::sqrt(std::max(0.0f, squared - along * along));
            open *= 0.12f + 0.88f * smoothstep(-0.35f * along, 0.35f * along, miss - ball.radius);
        }
        return open;
    };

    // What lies behind the fruit: the table with its cloth, and a plain wall.
    Color ground;
    const float table_distance = ray[1] < -1e-4f ? -eye[1] / ray[1] : 1e9f;
    const float at_table[3] = {eye[0] + ray[0] * table_distance, 0.0f, eye[2] + ray[2] * table_distance};
    if (at_table[2] < 0.62f) {
        const float fold = cloud_noise(at_table[0] * 3.0f + 0.6f * at_table[2], at_table[2] * 2.0f, 3, 41);
        const float weave = 0.94f + 0.06f * std::sin(at_table[0] * 900.0f) * std::sin(at_table[2] * 900.0f);
        const float stripe =
            smoothstep(0.008f, 0.006f, std::abs(fraction(at_table[0] * 2.5f + 0.25f) - 0.5f) / 2.5f - 0.01f);
        ground = mix(srgb(0xD9D2C4), srgb(0x48668C), stripe) *
                 (weave * (0.55f + 0.7f * fold) * occlusion(at_table, nullptr));
    } else {
        const float plaster = cloud_noise(p.x * 4.0f, p.y * 4.0f, 5, 43);
        const float beam = smoothstep(0.5f, 0.1f, std::abs(p.x - 0.7f * p.y - 0.12f));
        ground = srgb(0x4C5A58) * (0.35f + 0.5f * plaster + 0.9f * beam);
    }
    if (hit == nullptr) return ground;

    const float at[3] = {eye[0] + ray[0] * nearest, eye[1] + ray[1] * nearest, eye[2] + ray[2] * nearest};
    const float normal[3] = {(at[0] - hit->x) / hit->radius, (at[1] - hit->y) / hit->radius,
                             (at[2] - hit->z) / hit->radius};
    const float facing = normal[0] * light[0] + normal[1] * light[1] + normal[2] * light[2];
    const float open = occlusion(at, hit);
    const float pores = noise(normal[0] * 70.0f + 9.0f, (normal[1] + normal[2]) * 70.0f, 47);
    const float patches = cloud_noise(normal[0] * 3.0f + hit->x * 40.0f, normal[1] * 3.0f, 5, 53);
    Color color = mix(hit->skin, hit->blush, smoothstep(0.35f, 0.75f, patches)) * (0.93f + 0.14f * pores);
    color = color * (0.07f + 1.15f * std::max(0.0f, facing) * open + 0.13f * (0.5f + 0.5f * normal[1]));
    // The window, mirrored in the skin with its cross bars.
    const float back = 2.0f * (normal[0] * ray[0] + normal[1] * ray[1] + normal[2] * ray[2]);
    const float mirror_x = ray[0] - back * normal[0] - light[0];
    const float mirror_y = ray[1] - back * normal[1] - light[1];
    const float pane = box(std::abs(mirror_x) - 0.09f, std::abs(mirror_y) - 0.11f, 0.08f, 0.1f);
    const float facing_window = ray[2] - back * normal[2] < 0.0f ? 1.0f : 0.0f;
    color = color + Color{1.0f, 1.02f, 1.08f} * (hit->gloss * 5.0f * facing_window * smoothstep(0.015f, -0.015f, pane));
    return mix(ground, color, rim);
}

Color city_night(const Place& p) {
    constexpr float water = 0.7f;
    const float depth = std::max(0.0f, p.y - water);
    const float ripple = p.y < water ? 0.0f : (cloud_noise(p.x * 14.0f, 9.0f / (depth + 0.05f), 3, 61) - 0.5f);
    const float x = p.x + ripple * 0.05f;
    const float y = p.y < water ? p.y : water - depth * 1.3f + ripple * 0.25f * (depth + 0.03f);

    Color color = mix(srgb(0x050814), srgb(0x2A1E2C), smoothstep(0.1f, 0.7f, y)) * 0.6f;
    const float moon = length(x - 0.32f, y - 0.17f);
    color = color + Color{0.35f, 0.33f, 0.3f} * (0.004f / (moon * moon + 0.01f));
    color = paint(color, Color{2.2f, 2.1f, 1.9f} * (0.6f + 0.5f * cloud_noise(x * 60.0f, y * 60.0f, 4, 67)),
                  coverage(moon - 0.035f, p.pixel));

    for (int layer = 2; layer >= 0; --layer) {
        const auto k = static_cast<float>(layer);
        const float width = 0.075f - 0.012f * k;
        const float block = floor_of(x / width + 0.37f * k);
        const float inside_x = fraction(x / width + 0.37f * k) * width;
        const auto seed = static_cast<std::uint32_t>(70 + layer);
        const float tall = random_at(block, 1, seed);
        const float top = water - 0.05f - 0.1f * k - 0.34f * tall * tall -
                          (tall > 0.9f && std::abs(inside_x - width / 2) < 0.002f ? 0.06f : 0.0f);
        const float gap = 0.012f * random_at(block, 2, seed);
        if (y < top || inside_x < gap) continue;
        color = srgb(0x10131C) * (0.4f + 0.3f * k);
        const float pane = 0.0052f + 0.002f * random_at(block, 3, seed);
        const float column = floor_of(inside_x / pane);
        const float floor_number = floor_of((y - top) / (pane * 1.5f));
        const float lit = random_at(column + block * 64.0f, floor_number, seed);
        const float window =
            box(fraction(inside_x / pane) - 0.5f, fraction((y - top) / (pane * 1.5f)) - 0.5f, 0.3f, 0.3f);
        if (lit > 0.55f + 0.1f * k && floor_number > 0.0f) {
            const Color lamp = lit > 0.93f  ? Color{0.6f, 0.8f, 1.3f}
                               : lit > 0.7f ? Color{1.3f, 0.8f, 0.35f}
                                            : Color{0.8f, 0.42f, 0.16f};
            color = color + lamp * ((1.0f - 0.2f * k) * coverage(window * pane, p.pixel) * (0.4f + lit));
        }
    }
    // Lamps along the quay, far brighter than the sensor can hold.
    const float lamp_x = (fraction(x / 0.11f) - 0.5f) * 0.11f;
    const float lamp = length(lamp_x, (y - water + 0.018f) * (p.y < water ? 1.0f : 0.16f));
    color = color + Color{1.0f, 0.55f, 0.18f} * (0.000035f / (lamp * lamp + 1.5e-6f));
    return p.y < water ? color : color * 0.6f + srgb(0x060A12) * 0.4f;
}

Color brick_wall(const Place& p) {
    constexpr float height = 0.052f;
    constexpr float width = 0.155f;
    constexpr float joint = 0.0055f;
    const float row = floor_of(p.y / height);
    const float shifted = p.x / width + (std::fmod(std::abs(row), 2.0f) < 0.5f ? 0.0f : 0.5f);
    const float brick = floor_of(shifted);
    const float in_x = (shifted - brick - 0.5f) * width;
    const float in_y = (fraction(p.y / height) - 0.5f) * height;
    const float rough = 0.0022f * (noise(p.x * 130.0f, p.y * 130.0f, 83) - 0.5f);
    const float edge = box(in_x, in_y, (width - joint) / 2 - 0.002f, (height - joint) / 2 - 0.002f) - 0.002f + rough;

    const float tone = random_at(brick, row, 89);
    const float grit = cloud_noise(p.x * 90.0f, p.y * 90.0f, 4, 97);
    const float stain = cloud_noise(p.x * 2.2f, p.y * 3.0f, 4, 101);
    Color clay = tone < 0.12f ? srgb(0x5B3A33) : mix(srgb(0x96472F), srgb(0xC07A55), tone);
    clay = clay * (0.55f + 0.65f * grit + 0.2f * stain) *
           (1.0f + 0.25f * smoothstep(0.004f, 0.0f, in_y + height / 2 - joint));
    const Color mortar = srgb(0xA9A196) * (0.45f + 0.45f * grit) * (1.0f - 0.45f * smoothstep(0.004f, 0.0f, edge));
    Color color = mix(mortar, clay, coverage(edge, p.pixel));

    // A door sign and a window with a straight frame tell whether the lens is corrected.
    const float window = box(p.x - 0.72f * p.aspect, p.y - 0.42f, 0.15f, 0.2f);
    color = color * (1.0f - 0.4f * smoothstep(0.03f, 0.0f, std::abs(window - 0.01f)));
    color = paint(color, srgb(0xE9E6DD), coverage(window, p.pixel));
    const float pane = box(std::abs(p.x - 0.72f * p.aspect) - 0.068f, std::abs(p.y - 0.42f) - 0.092f, 0.058f, 0.082f);
    const Color glass = mix(srgb(0x1B2A38), srgb(0x9FB9D0),
                            smoothstep(0.2f, 0.7f, cloud_noise(p.x * 5.0f, p.y * 4.0f - p.x * 3.0f, 4, 103)));
    return paint(color, glass, coverage(pane, p.pixel));
}

Color poppies(const Place& p) {
    const float meadow = cloud_noise(p.x * 3.0f, p.y * 5.0f, 4, 107);
    const float blades = cloud_noise(p.x * 90.0f + 8.0f * meadow, p.y * 9.0f, 4, 109);
    Color color =
        mix(srgb(0x3A5A1C), srgb(0x9DB35A), clamp01(0.9f * meadow + 0.6f * (blades - 0.4f))) * (0.45f + 0.65f * p.y);
    color = mix(color, srgb(0xBFD0D8) * 1.2f, smoothstep(0.22f, 0.05f, p.y + 0.1f * meadow));

    // Three rows of flowers: the middle one is sharp, those before and behind it are not.
    struct Row {
        float size, blur, from, to;
        std::uint32_t seed;
    };
    static constexpr Row rows[] = {
        {0.07f, 0.25f, 0.16f, 0.45f, 113}, {0.15f, 0.0f, 0.3f, 0.85f, 127}, {0.4f, 0.4f, 0.8f, 1.3f, 131}};
    for (const auto& row : rows) {
        const float cell_x = floor_of(p.x / row.size);
        const float cell_y = floor_of(p.y / row.size);
        for (int i = 0; i < 9; ++i) {
            const float gx = cell_x + static_cast<float>(i % 3 - 1);
            const float gy = cell_y + static_cast<float>(i / 3 - 1);
            const float chance = random_at(gx, gy, row.seed);
            const float mid_y = (gy + 0.2f + 0.6f * random_at(gx, gy, row.seed + 1)) * row.size;
            if (chance < 0.35f || mid_y < row.from || mid_y > row.to) continue;
            const float dx = (p.x - (gx + 0.2f + 0.6f * random_at(gx, gy, row.seed + 2)) * row.size) / row.size;
            const float dy = (p.y - mid_y) / row.size * 1.25f;
            const float r = length(dx, dy);
            if (r > 0.8f) continue;
            const float angle = std::atan2(dy, dx) + 6.0f * chance;
            const float petal = 0.36f + 0.05f * std::cos(4.0f * angle) + 0.012f * std::sin(23.0f * angle);
            const float soft = std::max(row.blur, 1.2f * p.pixel / row.size);
            const float inside = smoothstep(soft * 0.5f, -soft * 0.5f, r - petal);
            if (inside <= 0.0f) continue;
            const bool daisy = chance > 0.86f;
            const float crease =
                0.75f + 0.3f * noise(angle * 9.0f, r * 3.0f, row.seed) + 0.25f * std::cos(2.0f * angle);
            const Color outer = daisy ? srgb(0xF4F2EC) : mix(srgb(0xD11A10), srgb(0xF0502A), r * 2.0f);
            const Color heart = daisy ? srgb(0xE8B818) : srgb(0x16101A);
            const Color flower = mix(heart, outer * crease, smoothstep(0.07f, 0.07f + 0.05f + row.blur * 0.3f, r));
            color = paint(color, flower, inside);
        }
    }
    return color;
}

Color sailing_boats(const Place& p) {
    constexpr float horizon = 0.44f;
    Color color;
    if (p.y < horizon) {
        const float puff = cloud_noise(p.x * 2.0f, p.y * 8.0f, 6, 137);
        color = mix(srgb(0x4E8FCB), srgb(0xDDEAF2), smoothstep(0.0f, horizon, p.y));
        color = paint(color, Color{1.35f, 1.33f, 1.3f}, 0.9f * smoothstep(0.52f, 0.7f, puff));
    } else {
        const float depth = p.y - horizon;
        const float swell = cloud_noise(p.x * 7.0f, 1.6f / (depth + 0.03f), 5, 139);
        color = mix(srgb(0x5F93A8), srgb(0x0E3F58), smoothstep(0.0f, 0.4f, depth)) * (0.55f + 0.9f * swell);
        // Sparks of sunlight on the crests.
        const float glitter = noise(p.x * 260.0f / (1.0f + 3.0f * depth), 34.0f / (depth + 0.03f), 149);
        const float path = std::exp(-8.0f * (p.x - 0.95f) * (p.x - 0.95f) / (0.1f + depth));
        color = color +
                Color{1.0f, 0.96f, 0.85f} * (9.0f * path * smoothstep(0.86f, 0.97f, glitter * (0.6f + 0.6f * swell)));
    }
    struct Boat {
        float x, y, size;
        Color sail;
    };
    static constexpr Boat boats[] = {{1.22f, 0.475f, 0.07f, srgb(0xF2EFE6)},
                                     {0.22f, 0.49f, 0.11f, srgb(0xD93A2B)},
                                     {0.42f, 0.465f, 0.05f, srgb(0x2B57A6)},
                                     {0.78f, 0.66f, 0.4f, srgb(0xF7F4EA)}};
    for (const auto& boat : boats) {
        const float x = (p.x - boat.x * p.aspect / 1.5f) / boat.size;
        const float y = (boat.y - p.y) / boat.size;  // upwards from the water
        const float pixel = p.pixel / boat.size;
        const float lean = x - 0.06f * y;
        // Main sail, fore sail, mast and hull: each is bounded by straight or slightly bent edges.
        const float belly = 0.05f * std::sin(pi * clamp01((y - 0.16f) / 1.0f));
        const float main_sail = std::max({0.015f - lean, lean - 0.42f * (1.13f - y) - belly, 0.18f - y});
        const float fore_sail = std::max({lean + 0.01f, -lean - 0.36f * (1.0f - y) - belly, 0.15f - y});
        const float shade = 0.72f + 0.3f * clamp01(lean * 1.5f + 0.4f) -
                            0.07f * smoothstep(0.006f, 0.0f, std::abs(fraction(y * 5.0f) - 0.5f) / 5.0f);
        color = paint(color, boat.sail * shade, coverage(main_sail, pixel));
        color = paint(color, mix(boat.sail, Color{1, 1, 1}, 0.6f) * (shade * 0.92f), coverage(fore_sail, pixel));
        color =
            paint(color, srgb(0x3B2A20), coverage(std::max({std::abs(lean) - 0.007f, y - 1.16f, 0.05f - y}), pixel));
        const float hull = std::max({y - 0.11f - 0.05f * x * x, -y - 0.01f, std::abs(x) - 0.34f - 0.6f * y});
        color = paint(color, y > 0.07f ? srgb(0xEDEAE0) : srgb(0x1F3552), coverage(hull, pixel));
    }
    return color;
}

Color street_lights(const Place& p) {
    Color color = mix(srgb(0x0A0D18), srgb(0x1C1210), p.y) * 0.7f;
    // Out-of-focus lamps: discs with a bright rim that add up.
    for (int layer = 0; layer < 3; ++layer) {
        const auto seed = static_cast<std::uint32_t>(151 + 7 * layer);
        const float size = 0.11f + 0.06f * static_cast<float>(layer);
        const float cell_x = floor_of(p.x / size);
        const float cell_y = floor_of(p.y / size);
        for (int i = 0; i < 9; ++i) {
            const float gx = cell_x + static_cast<float>(i % 3 - 1);
            const float gy = cell_y + static_cast<float>(i / 3 - 1);
            const float chance = random_at(gx, gy, seed);
            const float mid_y = (gy + random_at(gx, gy, seed + 1)) * size;
            if (chance < 0.45f + 1.2f * std::abs(mid_y - 0.42f)) continue;
            const float r = length(p.x - (gx + random_at(gx, gy, seed + 2)) * size, p.y - mid_y);
            const float radius = size * (0.3f + 0.14f * chance);
            const float disc = coverage(r - radius, 0.004f) * (0.55f + 0.45f * smoothstep(0.75f, 1.0f, r / radius));
            const float hue = random_at(gx, gy, seed + 3);
            const Color lamp = hue < 0.5f    ? Color{1.6f, 0.75f, 0.2f}
                               : hue < 0.68f ? Color{1.7f, 0.12f, 0.08f}
                               : hue < 0.8f  ? Color{0.15f, 1.2f, 0.5f}
                               : hue < 0.9f  ? Color{0.25f, 0.5f, 1.7f}
                                             : Color{1.4f, 1.4f, 1.5f};
            color = color + lamp * (disc * (0.15f + 0.6f * chance * chance));
        }
    }
    // Rain drops on the pane in front, sharp and each with the street upside down in it.
    const float cell_x = floor_of(p.x / 0.045f);
    const float cell_y = floor_of(p.y / 0.045f);
    const float chance = random_at(cell_x, cell_y, 181);
    const float radius = 0.06f + 0.3f * (chance - 0.6f);
    const float dx = p.x / 0.045f - cell_x - mix(0.25f, 0.75f, random_at(cell_x, cell_y, 183));
    const float dy = p.y / 0.045f - cell_y - mix(0.25f, 0.75f, random_at(cell_x, cell_y, 187));
    const float r = length(dx, dy * (0.8f + 0.2f * chance));
    if (chance > 0.6f && r < radius + 0.05f) {
        const float spot = smoothstep(0.3f * radius, 0.1f * radius, length(dx + 0.3f * radius, dy - 0.4f * radius));
        const Color drop =
            mix(Color{0.5f, 0.26f, 0.1f}, Color{0.02f, 0.025f, 0.05f}, clamp01(0.5f - dy / radius * 0.6f)) +
            Color{1.2f, 0.9f, 0.6f} * spot;
        color = paint(color, drop, 0.85f * coverage((r - radius) * 0.045f, p.pixel));
    }
    return color;
}

Color milky_way(const Place& p) {
    const float across = (p.x - 0.5f * p.aspect) * 0.82f + (p.y - 0.45f) * 0.57f;
    const float along = (p.y - 0.45f) * 0.82f - (p.x - 0.5f * p.aspect) * 0.57f;
    const float dust = cloud_noise(along * 4.0f, across * 7.0f, 6, 191);
    const float band = std::exp(-14.0f * across * across) * (0.6f + 0.4f * std::exp(-3.0f * along * along));
    const float lanes = smoothstep(0.35f, 0.62f, dust + 2.5f * std::abs(across + 0.03f * dust));
    Color color = mix(srgb(0x0B1224), srgb(0x1D2B33), smoothstep(0.3f, 0.9f, p.y)) * 0.6f;
    color = color +
            mix(Color{0.5f, 0.38f, 0.3f}, Color{0.32f, 0.36f, 0.5f}, dust) * (0.42f * band * (0.25f + 0.75f * lanes));
    color = color + Color{0.9f, 0.45f, 0.15f} * (0.1f * smoothstep(0.6f, 0.95f, p.y));

    for (int layer = 0; layer < 3; ++layer) {
        const float size = layer == 0 ? 0.05f : layer == 1 ? 0.015f : 0.006f;
        const auto seed = static_cast<std::uint32_t>(193 + layer);
        const float cell_x = floor_of(p.x / size);
        const float cell_y = floor_of(p.y / size);
        const float light = random_at(cell_x, cell_y, seed);
        if (light < 0.72f - 0.5f * band * (layer > 0 ? 1.0f : 0.0f)) continue;
        const float dx = p.x - (cell_x + 0.25f + 0.5f * random_at(cell_x, cell_y, seed + 5)) * size;
        const float dy = p.y - (cell_y + 0.25f + 0.5f * random_at(cell_x, cell_y, seed + 9)) * size;
        const float radius = std::max(0.0007f, 0.75f * p.pixel);
        const float warmth = random_at(cell_x, cell_y, seed + 13);
        const float power = (layer == 0 ? 5.0f : layer == 1 ? 1.2f : 0.35f) * light * light * light;
        color = color + mix(Color{0.7f, 0.85f, 1.3f}, Color{1.3f, 0.9f, 0.6f}, warmth) *
                            (power * std::exp(-(dx * dx + dy * dy) / (radius * radius)));
    }
    // A hill with a tent that is lit from inside.
    const float hill = 0.87f - 0.07f * std::sin(p.x * 2.0f + 0.4f) - 0.012f * cloud_noise(p.x * 40.0f, 0.0f, 4, 211);
    color = paint(color, srgb(0x05070A), coverage(hill - p.y, p.pixel));
    const float tent_x = p.x - 0.68f * p.aspect;
    const float tent = std::max(std::abs(tent_x) * 1.1f - (p.y - 0.83f) * 0.95f, p.y - 0.905f);
    const float seam = smoothstep(0.002f, 0.001f, std::abs(tent_x - 0.25f * (p.y - 0.83f)));
    return paint(color, Color{1.5f, 0.62f, 0.12f} * ((1.2f - 9.0f * std::abs(p.y - 0.89f)) * (1.0f - 0.6f * seam)),
                 coverage(tent * 0.7f, p.pixel));
}

Color dunes(const Place& p) {
    Color color = mix(srgb(0x3F78B5), srgb(0xE8D8C0), smoothstep(0.0f, 0.42f, p.y));
    for (int layer = 0; layer < 5; ++layer) {
        const auto k = static_cast<float>(layer);
        const auto seed = static_cast<std::uint32_t>(223 + layer);
        const float wide = 1.2f - 0.13f * k;
        const float crest =
            0.33f + 0.125f * k + 0.11f * std::sin(p.x * 2.6f * wide + 2.1f * k) + 0.05f * noise(p.x * 2.0f, k, seed);
        const float below = p.y - crest;
        if (below < -p.pixel) continue;
        // The crest's slope turns one side to the sun and the other into shade; the border between them runs down the
        // dune.
        const float border = fraction(0.414f * (p.x * wide + 0.8f * k) + 0.1f + 0.35f * below) - 0.5f;
        const float sunny = smoothstep(-0.004f, 0.012f, border) * smoothstep(0.5f, 0.3f, border);
        const float ripples =
            std::sin((below * 260.0f + 14.0f * noise(p.x * 7.0f, below * 10.0f, seed)) / (0.6f + 0.25f * k));
        const float fine = cloud_noise(p.x * 300.0f, p.y * 300.0f, 2, seed);
        Color sand = mix(srgb(0x7A4022), srgb(0xF0B070), 0.12f + 0.88f * sunny) *
                     (0.9f + 0.05f * ripples * (0.3f + sunny) + 0.1f * fine);
        sand = mix(sand, srgb(0xE8D8C0), 0.32f * (1.0f - k / 4.0f));
        color = paint(color, sand, coverage(-below, p.pixel));
    }
    return color;
}

Color balloons(const Place& p) {
    const float haze = cloud_noise(p.x * 1.5f, p.y * 5.0f, 5, 227);
    Color color = mix(srgb(0x4F86C6), srgb(0xF9DCC0), smoothstep(0.0f, 0.85f, p.y + 0.15f * (haze - 0.5f)));
    for (int layer = 0; layer < 3; ++layer) {
        const auto k = static_cast<float>(layer);
        const float top = 0.82f + 0.055f * k - 0.05f * cloud_noise(p.x * (2.0f + k), k * 3.0f, 4, 229);
        const float fields = noise(floor_of(p.x * 14.0f + 20.0f * p.y), floor_of(p.y * 40.0f), 231);
        color = paint(color, mix(srgb(0x4E6B3A) * (0.6f + 0.7f * fields), srgb(0xE8C8B4), 0.7f - 0.3f * k),
                      coverage(top - p.y, p.pixel));
    }
    struct Balloon {
        float x, y, size;
        std::uint32_t first, second;
        float gores;
    };
    static constexpr Balloon all[] = {
        {0.98f, 0.2f, 0.035f, 0xF2F2F2, 0x3C6FB0, 8},   {0.1f, 0.58f, 0.045f, 0xE5BE2A, 0x6B2D83, 10},
        {0.66f, 0.62f, 0.05f, 0x2F8F4E, 0xF2E8C9, 8},   {1.36f, 0.56f, 0.075f, 0xD7263D, 0xF5F0E1, 12},
        {0.27f, 0.27f, 0.105f, 0x1F6FB2, 0xF4A81D, 14}, {0.86f, 0.38f, 0.2f, 0xE4312B, 0xF6C21C, 16}};
    for (const auto& balloon : all) {
        const float x = (p.x - balloon.x * p.aspect / 1.5f) / balloon.size;
        const float y = (p.y - balloon.y) / balloon.size;
        const float pixel = p.pixel / balloon.size;
        // A sphere above, drawn in to the mouth below.
        const float half =
            y < 0.2f ? std::sqrt(std::max(0.0f, 1.0f - y * y)) : 0.98f - 0.86f * smoothstep(0.1f, 1.45f, y);
        const float edge = std::max({std::abs(x) - half, -1.0f - y, y - 1.35f});
        const float inside = coverage(edge * (std::abs(y) < 0.97f ? 1.0f : 0.5f), pixel * 1.5f);
        if (inside > 0.0f) {
            const float around = std::asin(std::clamp(x / std::max(half, 0.05f), -1.0f, 1.0f)) / pi;
            const float gore = fraction(around * balloon.gores + 0.25f);
            // Two colours that change places in a band around the middle; their edges are as soft as a lens leaves
            // them.
            const float steepness = balloon.gores / (pi * std::sqrt(std::max(half * half - x * x, 0.01f)));
            const float first = clamp01(0.5f + std::sin(2.0f * pi * gore) / (2.0f * pi * steepness * pixel));
            const float band = coverage(std::abs(y + 0.05f - 0.12f * std::abs(gore - 0.5f)) - 0.2f, pixel);
            const Color cloth = mix(srgb(balloon.second), srgb(balloon.first), mix(first, 1.0f - first, band));
            const float light = 0.35f + 0.85f * clamp01(0.55f - 0.5f * x - 0.35f * y) +
                                0.1f * std::cos(around * balloon.gores * 4.0f * pi);
            color = paint(color, cloth * light, inside);
        }
        const float ropes = std::max({std::abs(std::abs(x) - 0.115f) - 0.006f, 1.34f - y, y - 1.6f});
        color = paint(color, srgb(0x3A2E28), coverage(ropes, pixel));
        color = paint(color, srgb(0x8A5A32) * (0.7f + 0.4f * clamp01(0.5f - 3.0f * x)),
                      coverage(box(x, y - 1.69f, 0.12f, 0.09f), pixel));
    }
    return color;
}

Color misty_forest(const Place& p) {
    const Color mist = mix(Color{0.95f, 0.93f, 0.82f}, Color{0.5f, 0.6f, 0.58f},
                           smoothstep(0.0f, 1.1f, length(p.x - 0.62f, p.y - 0.3f)));
    // From the nearest row of trees to the farthest, until nothing behind shows through.
    Color color{};
    float open = 1.0f;
    const auto put_behind = [&](Color below, float amount) {
        color = color + below * (open * amount);
        open *= 1.0f - amount;
    };
    for (int layer = 5; layer >= 0 && open > 0.002f; --layer) {
        const auto k = static_cast<float>(layer);
        const float near_by = (k + 1.0f) / 6.0f;
        const auto seed = static_cast<std::uint32_t>(239 + 3 * layer);
        const float spacing = 0.05f + 0.22f * near_by * near_by;
        const float ground = 0.66f + 0.3f * near_by * near_by + 0.03f * noise(p.x * 4.0f, k, seed);
        const float tree = floor_of(p.x / spacing + 0.3f * k);
        const float brightness = 0.5f + noise(p.x * 40.0f, p.y * 40.0f, seed);

        const float sparse = 0.25f + 1.05f * p.y + 0.12f * near_by;
        if (sparse < 0.75f) {
            const float leaves = cloud_noise(p.x * 14.0f / near_by, p.y * 16.0f / near_by, 5, seed + 1) - sparse;
            const Color leaf = mix(srgb(0x4A6B1E), srgb(0xD08A1E), random_at(tree, 3, seed)) * brightness;
            put_behind(mix(leaf, mist, 0.85f - 0.7f * near_by), smoothstep(0.2f, 0.23f, leaves));
        }

        const float thick = spacing * (0.07f + 0.09f * random_at(tree, 0, seed));
        const float middle = (0.25f + 0.5f * random_at(tree, 1, seed)) * spacing +
                             0.02f * (random_at(tree, 2, seed) - 0.5f) * (1.0f - p.y);
        const float in_x = fraction(p.x / spacing + 0.3f * k) * spacing - middle +
                           0.1f * thick * (noise(p.y * 12.0f, tree, seed) - 0.5f);
        const float roots = 1.0f + 0.5f * smoothstep(ground - 0.08f, ground, p.y);
        const float trunk = p.y < ground + 0.01f ? coverage(std::abs(in_x) - thick * roots, p.pixel) : 0.0f;
        if (trunk > 0.0f) {
            const float bark = cloud_noise(in_x / thick * 5.0f + tree, p.y * 22.0f / near_by, 4, seed);
            const float round = clamp01(0.75f - 0.5f * in_x / thick);
            put_behind(mix(srgb(0x2E2620) * (0.35f + bark * round * 1.5f), mist * 0.8f, 0.95f - 0.93f * near_by),
                       trunk);
        }

        if (p.y > ground - 0.025f) {
            const float moss = cloud_noise(p.x * 24.0f / near_by, p.y * 60.0f / near_by, 5, seed + 2);
            const Color floor_color =
                mix(srgb(0x39481C), srgb(0xA0662C), smoothstep(0.4f, 0.65f, moss)) * (0.35f + moss);
            put_behind(mix(floor_color, mist * 0.7f, 0.9f - 0.85f * near_by),
                       smoothstep(ground - 0.006f, ground + 0.006f, p.y + 0.015f * moss));
        }
    }
    put_behind(mist * (0.85f + 0.3f * cloud_noise(p.x * 2.0f, p.y * 2.0f, 4, 233)), 1.0f);
    return color;
}

Color stained_glass(const Place& p) {
    // Panes of a church window: the light comes through, so the colours are purer than any painted surface.
    const float x = p.x * 9.0f;
    const float y = p.y * 9.0f;
    float nearest = 9.0f;
    float second = 9.0f;
    float pane_x = 0.0f;
    float pane_y = 0.0f;
    for (int i = 0; i < 9; ++i) {
        const float gx = floor_of(x) + static_cast<float>(i % 3 - 1);
        const float gy = floor_of(y) + static_cast<float>(i / 3 - 1);
        const float distance =
            length(x - gx - 0.15f - 0.7f * random_at(gx, gy, 251), y - gy - 0.15f - 0.7f * random_at(gx, gy, 257));
        if (distance < nearest) {
            second = nearest;
            nearest = distance;
            pane_x = gx;
            pane_y = gy;
        } else {
            second = std::min(second, distance);
        }
    }
    static constexpr Color tints[] = {{1.4f, 0.02f, 0.03f}, {0.02f, 0.12f, 1.5f}, {1.6f, 0.75f, 0.02f},
                                      {0.02f, 0.7f, 0.18f}, {0.55f, 0.03f, 0.9f}, {0.05f, 0.8f, 1.1f},
                                      {1.3f, 1.2f, 0.9f}};
    // A rose in the middle: the tint follows the distance from it.
    const float ring = length((pane_x + 0.5f) / 9.0f - p.aspect / 2, (pane_y + 0.5f) / 9.0f - 0.5f) * 8.0f;
    const auto tint = static_cast<std::size_t>(ring + 1.2f * random_at(pane_x, pane_y, 263)) % std::size(tints);
    const float streaks = cloud_noise(p.x * 30.0f + 4.0f * noise(p.y * 20.0f, pane_x), p.y * 12.0f, 5, 269);
    const float sun =
        0.5f +
        2.6f * std::exp(-7.0f * ((p.x - 0.6f * p.aspect) * (p.x - 0.6f * p.aspect) + (p.y - 0.3f) * (p.y - 0.3f)));
    const Color glass = tints[tint] * ((0.45f + 0.75f * streaks) * sun);
    const float lead = 0.055f - (second - nearest) * 0.5f;
    const Color metal = srgb(0x17181A) * (0.7f + 0.9f * smoothstep(0.03f, 0.05f, lead));
    return paint(glass, metal, coverage(-lead / 9.0f, p.pixel));
}

}  // namespace sample_photos
