// Shows every widget and state of the toolkit, for those who work on it.
//
// kiv_gallery [--light] [--flat] [--scale FACTOR] [--page NUMBER]

#include <SDL3/SDL.h>
#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>

#include "gfx/renderer.h"
#include "kiv/DrawContext.h"
#include "kiv/Gui.h"
#include "kiv/gallery/pages.h"
#include "kiv/layout/GridLayout.h"
#include "kiv/themes/BlenderTheme.h"
#include "kiv/themes/ModernTheme.h"
#include "kiv/widgets/Button.h"
#include "kiv/widgets/Fill.h"
#include "vg/Context.h"
#include "vg/interface_fonts.h"

namespace {

struct Options {
    bool light = false;
    bool flat = false;
    float scale = 1.0F;
    std::size_t page = 0;
};

Options parse_options(int count, char** arguments) {
    Options options;
    for (int i = 1; i < count; ++i) {
        const std::string_view option = arguments[i];
        const char* const value = i + 1 < count ? arguments[i + 1] : "0";
        if (option == "--light") options.light = true;
        if (option == "--flat") options.flat = true;
        if (option == "--scale") options.scale = std::max(0.5F, std::strtof(value, nullptr));
        if (option == "--page") options.page = std::strtoul(value, nullptr, 10);
    }
    return options;
}

/// A row of buttons that choose page and colours, above the page.
class Gallery {
public:
    Gallery(kiv::Gui& gui, const Options& options) : gui_(gui), light_(options.light), flat_(options.flat) {
        root_ = gui.set_root(std::make_unique<kiv::Container>());
        root_->layout_strategy = kiv::make_grid_layout(
            {.rows = 2, .spacing = {0, 0}, .flexible_x = true, .flexible_y = true, .row_weights = {0, 1}});
        add_toolbar(options);
        root_->add<kiv::Container>();
        apply_theme();
        pages_->select(options.page);
        show(options.page);
    }

private:
    void add_toolbar(const Options& options) {
        auto* const bar = root_->add<kiv::Container>();
        bar->flags.depth = -1;
        for (std::size_t i = 0; i < kiv::gallery::pages().size(); ++i) {
            auto* const button = bar->add<kiv::Button>(kiv::gallery::pages()[i].name);
            pages_->add(button);
            button->on_click = [this, i] { show(i); };
        }
        bar->add<kiv::Fill>();
        auto* const flat = bar->add<kiv::Button>("Flat");
        flat->kind = kiv::Button::Kind::toggle;
        flat->selected = flat_;
        flat->on_click = [this, flat] {
            flat_ = flat->selected;
            apply_theme();
        };
        auto* const colors = bar->add<kiv::Button>(light_ ? "Dark colours" : "Light colours");
        colors->on_click = [this, colors] {
            light_ = !light_;
            colors->text_layout.set_text(light_ ? "Dark colours" : "Light colours");
            apply_colors();
        };
        auto* const scale = bar->add<kiv::Button>("Double size");
        scale->kind = kiv::Button::Kind::toggle;
        scale->selected = options.scale == 2;
        scale->on_click = [this, scale] {
            gui_.settings.ui_scale = scale->selected ? 2.0F : 1.0F;
            gui_.handle_resize();
        };
        const int count = static_cast<int>(bar->children.size());
        auto grid = kiv::make_grid_layout(
            {.cols = count, .padding = {8, 8, 8, 8}, .spacing = {6, 6}, .flexible_x = true, .flexible_y = true});
        for (int i = 0; i < count; ++i) grid->set_col_weight(i, i == count - 4 ? 1.0F : 0.0F);
        bar->layout_strategy = std::move(grid);
    }

    void apply_theme() {
        if (flat_) {
            gui_.set_theme(std::make_unique<kiv::BlenderTheme>());
        } else {
            gui_.set_theme(std::make_unique<kiv::ModernTheme>());
        }
        apply_colors();
    }

    void apply_colors() {
        gui_.theme()->apply_colorscheme(light_ ? kiv::Colorscheme::Light : kiv::Colorscheme::Dark, 0.05F, 0.2F);
        gui_.request_relayout();
    }

    void show(std::size_t page) {
        root_->replace_child(root_->children.back().get(), kiv::gallery::pages()[page].create(gui_));
        gui_.request_relayout();
    }

    kiv::Gui& gui_;
    kiv::Container* root_ = nullptr;
    std::shared_ptr<kiv::ButtonGroup> pages_ = std::make_shared<kiv::ButtonGroup>();
    bool light_;
    bool flat_;
};

void draw_frame(kiv::Gui& gui, kiv::DrawContext& context) {
    gui.prepare_view(context, 0);
    gui.draw(context);
    gui.submit_frame(context, 0);
    gfx::frame();
    gui.update_animations();
}

int fail(std::string_view reason) {
    fmt::print(stderr, "The gallery could not start: {}\n", reason);
    return EXIT_FAILURE;
}

int run(SDL_Window* window, const Options& options) {
    vg::Context drawing(vg::Context::Output::Renderer);
    const auto fonts = vg::load_interface_fonts(drawing, SDL_GetBasePath() + std::string("res/quillfaren/font"));
    if (!fonts) return fail(fonts.error().reason);
    kiv::DrawContext context(drawing);
    context.font_default = fonts->text;
    context.font_monospace = fonts->monospaced;
    kiv::Gui gui(window);
    gui.settings.ui_scale = options.scale;
    gui.set_theme(std::make_unique<kiv::ModernTheme>());
    const Gallery gallery(gui, options);
    gui.handle_resize();
    SDL_StartTextInput(window);
    SDL_Event event{};
    while (true) {
        if (gui.needs_frame()) draw_frame(gui, context);
        if (!SDL_WaitEventTimeout(&event, gui.needs_frame() ? 1 : -1)) continue;
        do {
            if (event.type == SDL_EVENT_QUIT) return EXIT_SUCCESS;
            gui.handle_event(event);
        } while (SDL_PollEvent(&event));
    }
}

}  // namespace

int main(int count, char** arguments) {
    const Options options = parse_options(count, arguments);
    if (!SDL_Init(SDL_INIT_VIDEO)) return fail(SDL_GetError());
    const SDL_WindowFlags flags = gfx::prepare_window() | SDL_WINDOW_RESIZABLE | SDL_WINDOW_HIGH_PIXEL_DENSITY;
    const auto size = [&](float logical) { return static_cast<int>(logical * options.scale); };
    SDL_Window* const window = SDL_CreateWindow("Interface gallery", size(1100), size(720), flags);
    if (window == nullptr) return fail(SDL_GetError());
    if (const auto started = gfx::init({.window = window}); !started) return fail(started.error().reason);
    const int result = run(window, options);
    gfx::shutdown();
    SDL_DestroyWindow(window);
    SDL_Quit();
    return result;
}
