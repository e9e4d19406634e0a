#include "color/gradient_images.h"
#include "kiv/ChromaticityPicker.h"
#include "kiv/ColorWheel.h"
#include "kiv/CurveEditor.h"
#include "kiv/Label.h"
#include "kiv/gallery/pages.h"
#include "vantrel/curves/HorizontalCurve.h"
#include "vantrel/curves/UnitCurve.h"

namespace kiv::gallery {

namespace {

using EngineCurve = vantrel::curves::Curve;

/// Lets an editor work on a curve of the engine.
class EditedCurve : public Curve {
public:
    explicit EditedCurve(std::shared_ptr<EngineCurve> edited)
        : Curve({.min = edited->min,
                 .max = edited->max,
                 .min_points = edited->min_points,
                 .max_points = edited->max_points,
                 .points = edited->points,
                 .ordered = edited->ordered,
                 .changed = edited->dirty}),
          curve_(std::move(edited)) {}

    std::function<float(float)> create_default_function() override { return curve_->create_default_function(); }
    std::function<float(float)> create_function() override { return curve_->create_function(); }
    void reset(bool clear) override { curve_->reset(clear); }

private:
    std::shared_ptr<EngineCurve> curve_;
};

CurveEditor* add_editor(Container& section, const std::shared_ptr<EngineCurve>& curve, float aspect) {
    auto* const editor = section.add<CurveEditor>(std::make_shared<EditedCurve>(curve));
    editor->aspect = aspect;
    return editor;
}

std::shared_ptr<EngineCurve> hue_curve(float neutral, float min, float max) {
    auto curve = std::make_shared<vantrel::curves::HorizontalCurve>(neutral);
    curve->set_periodic(true);
    curve->set_smoothing(0.05F);
    curve->min = {0, min};
    curve->max = {1, max};
    curve->max_points = 16;
    for (int i = 0; i < 8; ++i) curve->default_points.emplace_back((static_cast<float>(i) + 0.5F) / 8, neutral);
    curve->reset(false);
    return curve;
}

void add_tone_curves(Container& page) {
    Container* const section = add_section(page, "Tone curves");
    const auto tone = std::make_shared<vantrel::curves::UnitCurve>();
    tone->points = {{0.2F, 0.1F}, {0.7F, 0.85F}};
    add_editor(*section, tone, 1)->reference_function = [](float x) { return x * x * (3 - 2 * x); };
    add_editor(*section, std::make_shared<vantrel::curves::UnitCurve>(), 2)->points_only = true;
    section->children.back()->flags.error = true;
}

void add_hue_curves(Container& page) {
    Container* const section = add_section(page, "Hue curves");
    const struct {
        std::shared_ptr<EngineCurve> curve;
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
