#include <algorithm>
#include <cmath>

#include "color/gradient_images.h"
#include "kiv/gallery/pages.h"
#include "kiv/widgets/ChromaticityPicker.h"
#include "kiv/widgets/ColorWheel.h"
#include "kiv/widgets/CurveEditor.h"
#include "kiv/widgets/Label.h"

namespace kiv::gallery {

namespace {

struct PolylineData {
    Eigen::Vector2f min{0, 0};
    Eigen::Vector2f max{1, 1};
    std::uint64_t min_points = 2;
    std::uint64_t max_points = 16;
    std::vector<Eigen::Vector2f> points{};
    bool ordered = true;
    bool changed = false;
};

/// Straight lines between the points, and level ones beyond them.
float interpolate(const std::vector<Eigen::Vector2f>& points, float x) {
    if (points.empty()) return 0;
    const auto right = std::ranges::upper_bound(points, x, {}, [](const auto& point) { return point.x(); });
    if (right == points.begin()) return points.front().y();
    if (right == points.end()) return points.back().y();
    const auto& left = *std::prev(right);
    return std::lerp(left.y(), right->y(), (x - left.x()) / (right->x() - left.x()));
}

/// The simplest curve that an editor can work on.
class Polyline final : PolylineData, public Curve {
public:
    explicit Polyline(const PolylineData& initial)
        : PolylineData(initial),
          Curve({min, max, min_points, max_points, points, ordered, changed}),
          default_points_(points) {}

    std::function<float(float)> create_default_function() override {
        return [this](float x) { return interpolate(default_points_, x); };
    }
    std::function<float(float)> create_function() override {
        return [this](float x) { return interpolate(points, x); };
    }
    void reset(bool clear) override { points = clear ? std::vector<Eigen::Vector2f>{} : default_points_; }

private:
    const std::vector<Eigen::Vector2f> default_points_;
};

CurveEditor* add_editor(Container& section, const std::shared_ptr<Curve>& curve, float aspect) {
    auto* const editor = section.add<CurveEditor>(curve);
    editor->aspect = aspect;
    return editor;
}

std::shared_ptr<Curve> tone_curve(std::vector<Eigen::Vector2f> points) {
    return std::make_shared<Polyline>(PolylineData{.points = std::move(points)});
}

std::shared_ptr<Curve> hue_curve(float neutral, float min, float max) {
    PolylineData curve{.min = {0, min}, .max = {1, max}};
    for (int i = 0; i < 8; ++i) curve.points.emplace_back((static_cast<float>(i) + 0.5F) / 8, neutral);
    return std::make_shared<Polyline>(curve);
}

void add_tone_curves(Container& page) {
    Container* const section = add_section(page, "Tone curves");
    const auto tone = tone_curve({{0, 0}, {0.2F, 0.1F}, {0.7F, 0.85F}, {1, 1}});
    add_editor(*section, tone, 1)->reference_function = [](float x) { return x * x * (3 - 2 * x); };
    add_editor(*section, tone_curve({{0, 0}, {1, 1}}), 2)->points_only = true;
    section->children.back()->flags.error = true;
}

void add_hue_curves(Container& page) {
    Container* const section = add_section(page, "Hue curves");
    const struct {
        std::shared_ptr<Curve> curve;
        void (*painter)(int, int, unsigned char*, float, float, float, float);
    } curves[] = {{hue_curve(0, -0.5F, 0.5F), color::fillHueHueBackground},
                  {hue_curve(1, 0, 4), color::fillHueSaturationBackground},
                  {hue_curve(1, 0.5F, 1.5F), color::fillHueLightnessBackground}};
    for (const auto& [curve, painter] : curves) {
        CurveEditor* const editor = add_editor(*section, curve, 2);
        editor->painter = painter;
        editor->display_function = curve->get_function();
    }
}

void add_pickers(Container& page) {
    Container* const section = add_section(page, "Chromaticity");
    auto* const picker = section->add<ChromaticityPicker>(Eigen::Vector2d{0.3457, 0.3585});
    picker->aspect = 1;
    picker->max_size = {320, 320};
    picker->reference = Eigen::Vector2d{0.4476, 0.4074};

    section->add<Label>("Colour wheels");
    auto* const row = section->add<Container>();
    for (int i = 0; i < 3; ++i) {
        auto* const wheel = row->add<ColorWheel>();
        wheel->aspect = 1;
        wheel->painter = [i](int width, int height, unsigned char* rgba) {
            color::fillLabPlaneGradient(width, height, rgba, 0.3 + 0.25 * i, 0.6 + 0.2 * i);
        };
        wheel->set_value({0.3F * static_cast<float>(i), -0.2F * static_cast<float>(i)});
    }
    arrange_in_row(*row, 10);
}

}  // namespace

std::unique_ptr<Container> curves_page(Gui& /*gui*/) {
    auto page = make_page();
    add_tone_curves(*page);
    add_hue_curves(*page);
    add_pickers(*page);
    finish_page(*page);
    return page;
}

}  // namespace kiv::gallery
