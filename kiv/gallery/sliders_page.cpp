#include "kiv/gallery/pages.h"
#include "kiv/widgets/Combobox.h"
#include "kiv/widgets/Image.h"
#include "kiv/widgets/Label.h"
#include "kiv/widgets/Rating.h"
#include "kiv/widgets/RerenderIndicator.h"
#include "kiv/widgets/Slider.h"
#include "kiv/widgets/Statistic.h"

namespace kiv::gallery {

namespace {

struct SliderSpec {
    const char* label;
    float min;
    float max;
    float value;
    const char* suffix = "";
};

Slider* add_slider(Container& section, const SliderSpec& spec) {
    section.add<Label>(spec.label);
    auto* const slider = section.add<Slider>();
    slider->min = spec.min;
    slider->max = spec.max;
    slider->value = slider->default_value = spec.value;
    slider->suffix = spec.suffix;
    return slider;
}

void add_plain_sliders(Container& page) {
    Container* const section = add_section(page, "Sliders");
    add_slider(*section, {"Exposure", -5, 5, 0.75F, " EV"});
    add_slider(*section, {"Quality, in whole steps", 1, 10, 6})->set_step(1);
    auto* const hinted = add_slider(*section, {"With icons", 0, 1, 0.3F});
    hinted->left_icon = icon_text("key-up(E)");
    hinted->right_icon = icon_text("move hor");
    auto* const lit = add_slider(*section, {"Highlighted", 0, 1, 0.3F});
    lit->left_icon = icon_text("key-up(E)");
    lit->flags.highlighted = true;
    add_slider(*section, {"Error", 0, 1, 0})->flags.error = true;
    add_slider(*section, {"Without a range", 1, 0, 12.5F});
    auto* const half = add_slider(*section, {"One half of a pair", 0, 10, 1});
    half->flags.corners = Corners::left();
    half->set_step(1);
}

void add_colored_sliders(Container& page) {
    Container* const section = add_section(page, "Colours that tell");
    auto* const temperature = add_slider(*section, {"Temperature", 2000, 25000, 5500, " K"});
    temperature->set_background_color_temperature_gradient(0.7F, true);
    temperature->set_companding_power(2);
    temperature->decimals = 0;
    add_slider(*section, {"Tint", -1, 1, 0})->set_background_color_tint_gradient(0.7F);
    add_slider(*section, {"Contrast", 0, 1, 0.5F})->set_background_color_contrast(0.5F, 5, 0.5F, 0.7F);
    add_slider(*section, {"Saturation", 0, 2, 1})->set_background_color_saturation_gradient(0.7F);
    add_slider(*section, {"Hue", 0, 1, 0.05F})->set_background_color_oklch_hue_gradient(0.7F);
    auto* const faint = add_slider(*section, {"Faint colours", 0, 1, 0.9F});
    faint->set_background_color_linear_gradient(0xFF404040, 0xFFF0F0F0);
    faint->background_opacity = 0.4F;
}

void add_choices(Container& page) {
    Container* const section = add_section(page, "Choices");
    auto* const format = section->add<Combobox>();
    for (const char* depth : {"8 bit  (Recommended)", "9 bit", "10 bit", "11 bit", "12 bit"}) format->add_option(depth);
    format->select(0);
    auto* const lens = section->add<Combobox>();
    lens->columns = 2;
    for (int focal_length = 14; focal_length < 1400; focal_length += 23) {
        lens->add_option(std::to_string(focal_length) + " mm f/2.8", "\U000F0337");
    }
    section->add<Combobox>();

    section->add<Label>("Ratings");
    auto* const rating = section->add<Rating>(3, 5);
    rating->on_click = [rating](int star) { rating->value = star == rating->value ? 0 : star; };
    section->add<Rating>()->rejected = true;
}

void add_gauges(Container& page) {
    Container* const section = add_section(page, "Gauges and images");
    for (const auto mode :
         {Statistic::ColorMode::text, Statistic::ColorMode::red_to_green, Statistic::ColorMode::blue_to_violet}) {
        auto* const row = section->add<Container>();
        for (const int percent : {0, 25, 50, 73, 100}) {
            auto* const gauge = row->add<Statistic>(std::to_string(percent));
            gauge->value = static_cast<float>(percent) / 100;
            gauge->color_mode = mode;
            gauge->diameter = 30;
        }
        arrange_in_row(*row, 6);
    }
    for (const auto state : {ImageSpec::State::Loading, ImageSpec::State::Missing}) {
        auto* const image = section->add<Image>();
        image->spec = {.state = state, .message = state == ImageSpec::State::Missing ? "The file is damaged." : ""};
        image->min_size = {150, 100};
    }
    section->add<RerenderIndicator>();
}

}  // namespace

std::unique_ptr<Container> sliders_page(Gui& /*gui*/) {
    auto page = make_page();
    add_plain_sliders(*page);
    add_colored_sliders(*page);
    add_choices(*page);
    add_gauges(*page);
    finish_page(*page);
    return page;
}

}  // namespace kiv::gallery
