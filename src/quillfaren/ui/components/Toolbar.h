#pragma once

#include <memory>

#include "kiv/Container.h"
#include "kiv/widgets/RerenderIndicator.h"
#include "quillfaren/ui/TextureToImageHandleSyncer.h"
#include "vantrel/jrs/ResRef.h"

namespace kiv {
class Button;
class ButtonGroup;
class GridLayout;
class Image;
class Label;
class Rating;
}  // namespace kiv

namespace quillfaren {

class Application;
struct Icon;

namespace photo {
class EditSequence;
}

namespace ui::components {

/// The row at the top of the window. The plugin of the same name keeps it up to date. Main thread only.
class Toolbar final : public kiv::Container {
public:
    explicit Toolbar(Application& owner);
    ~Toolbar() override;

    /// In a narrow window other texts and the gaps make room for the status texts.
    void layout(kiv::DrawContext& context, kiv::LayoutPass pass) override;

    void show_filter(const photo::EditSequence& sequence);
    /// The frame counter, for developers.
    void show_rerender_indicator(bool shown);

    kiv::Button* grid_button = nullptr;
    kiv::Button* develop_button = nullptr;
    kiv::Button* config_button = nullptr;
    std::shared_ptr<kiv::ButtonGroup> workspace_buttons;

    kiv::Button* rejected_filter_button = nullptr;
    kiv::Button* accepted_filter_button = nullptr;
    /// The lowest rating that passes the filter.
    kiv::Rating* rating_filter = nullptr;

    kiv::Label* export_status_label = nullptr;
    kiv::Label* status_message_label = nullptr;
    kiv::Button* tips_button = nullptr;

private:
    void add_title();
    void add_workspace_switcher();
    void add_filter();
    void add_status();

    /// Shows the icon once it is read.
    void load_icon();
    void filter_by_rejection(std::uint8_t flag, bool shown);
    void filter_by_rating(int stars);

    Application& application_;
    kiv::GridLayout* grid_ = nullptr;
    /// Holds the indicator while it isn't shown.
    kiv::ComponentPtr hidden_indicator_;
    kiv::RerenderIndicator* indicator_ = nullptr;
    kiv::Label* title_ = nullptr;
    kiv::Label* filter_label_ = nullptr;
    kiv::Image* icon_image_ = nullptr;
    TextureToImageHandleSyncer icon_;
    /// The job that shows the icon runs only as long as the toolbar holds this.
    vantrel::jrs::ResRef<vantrel::jrs::Signal> icon_shown_;
};

}  // namespace ui::components
}  // namespace quillfaren
