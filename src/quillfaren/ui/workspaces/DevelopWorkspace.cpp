#include "quillfaren/ui/workspaces/DevelopWorkspace.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <utility>

#include "color/temperature.h"
#include "kiv/layout/GridLayout.h"
#include "kiv/widgets/Checkbox.h"
#include "kiv/widgets/ChromaticityPicker.h"
#include "kiv/widgets/Image.h"
#include "kiv/widgets/Label.h"
#include "kiv/widgets/PopoverSplitPane.h"
#include "kiv/widgets/Rating.h"
#include "kiv/widgets/Slider.h"
#include "quillfaren/Application.h"
#include "quillfaren/EventBus.h"
#include "quillfaren/export/Exporter.h"
#include "quillfaren/photo/EditSequence.h"
#include "quillfaren/photo/Photo.h"
#include "quillfaren/ui/MainWindow.h"
#include "quillfaren/ui/components/AIPanel.h"
#include "quillfaren/ui/components/AdjustmentsPanel.h"
#include "quillfaren/ui/components/LensChooser.h"
#include "quillfaren/ui/components/Masonry.h"
#include "quillfaren/ui/components/PhotoCanvas.h"
#include "quillfaren/ui/components/ShotInfo.h"
#include "quillfaren/ui/components/adjustments_binding.h"
#include "vantrel/Engine.h"
#include "vantrel/datasource/ColorInfo.h"
#include "vantrel/pipeline/PipelinePrepareHandle.h"

namespace quillfaren::ui::workspaces {
namespace {

namespace groups = vantrel::adjustment_groups;
namespace jrs = vantrel::jrs;
using photo::LoadPriorities;

constexpr int develop_priority = 50000;

void set_develop_priority(photo::Edit& edit, int priority) {
    edit.priorities[LoadPriorities::DEVELOP_SLOT] = priority;
    edit.photo()->priorities[LoadPriorities::DEVELOP_SLOT] = priority;
}

template <typename T>
const T* value_if_ready(const jrs::ResRef<T>& resource) {
    return resource && resource.is_ready() && !resource.has_error() ? &*resource : nullptr;
}

}  // namespace

DevelopWorkspace::DevelopWorkspace(Application& owner)
    : Workspace(owner, develop_workspace, std::make_unique<kiv::Container>()) {
    build();
    lens_chooser_ = std::make_unique<components::LensChooser>(*adjustments_panel);
    lens_chooser_->on_choose = [this] { panel_changed(true, groups::lens_correction); };
    adjustments_panel->on_change = [this](bool commit, std::uint64_t changed) { panel_changed(commit, changed); };
    canvas->rating->on_click = [this](int stars) { rate(stars); };
}

DevelopWorkspace::~DevelopWorkspace() {
    // The tiles live in the tile type, which ends before the tree does.
    preset_masonry->clear();
}

// The edit that is shown

void DevelopWorkspace::set_edit(std::shared_ptr<photo::Edit> edit) {
    if (edit == edit_ && state_ != State::failed) return;
    application.main_window().redraw_if_workspace(develop_workspace);
    if (edit_) set_develop_priority(*edit_, LoadPriorities::unset_priority);
    edit_ = std::move(edit);
    installing_.reset();
    canvas->gedit = {};
    canvas->set_photo_features(nullptr, false);
    if (edit_) {
        start_installing();
    } else {
        clear();
    }
}

void DevelopWorkspace::clear() {
    state_ = State::empty;
    prepare_handle.reset();
    image_size_ = {};
    histogram->flags.visible = false;
    canvas->loading = false;
    canvas->set_image_spec({.state = kiv::ImageSpec::State::Missing,
                            .message = "\U000F0570 No photo is open. Double-click one in the Grid to develop it."});
    canvas->set_rating(0);
    canvas->set_rejected(false);
    ai_panel->clear_image_quality();
    ai_panel->clear_edit_quality();
    show_shot(nullptr);
    application.event_bus().e_develop_edit_changed(nullptr);
}

void DevelopWorkspace::start_installing() {
    using namespace vantrel::pipeline;
    state_ = State::loading;
    const auto photo = edit_->photo();
    set_develop_priority(*edit_, develop_priority);
    application.pause_thumbnails();
    // The new handle comes before the old one goes: two edits of one photo share most of it.
    auto prepared = application.prepare_edit(edit_, photo::Intent::DEVELOP,
                                             PREPARE_SOURCE_TEXTURES | PREPARE_EFFECT_TEXTURES | PREPARE_DENOISER);
    prepare_handle = std::move(prepared);
    canvas->loading = !prepare_handle.pipeline_prepare_handle->is_complete();
    show_thumbnail();

    installing_ = std::shared_ptr<DevelopWorkspace>(std::make_shared<char>(), this);
    auto& engine = application.engine();
    const auto job = jrs::make_job(engine.jobs(), "install photo in develop", edit_->name);
    job->kind = jrs::Job::Kind::GPU;
    job->weight = 0.1F;
    job->priority = develop_priority;
    job->set_dependencies(jrs::optional(photo->get_exif_data(engine.jobs(), engine.camera_metadata_resource())),
                          jrs::optional(prepare_handle.frame.data_frame->color_info));
    job->set_task([waiting = std::weak_ptr(installing_)](const vantrel::Result<std::unique_ptr<ExifData>*>& exif,
                                                         const vantrel::Result<vantrel::ds::ColorInfo*>& colors) {
        const auto workspace = waiting.lock();
        // The user has gone on to another photo.
        if (!workspace) return;
        if (colors) {
            workspace->install(exif, **colors);
        } else {
            workspace->show_failure(colors.error());
        }
    });
    job->submit();
}

void DevelopWorkspace::show_thumbnail() {
    const auto texture = edit_->intent_slot(photo::Intent::THUMBNAIL).texture.get();
    if (!texture || texture->width() == 0) {
        canvas->set_image_spec({.state = kiv::ImageSpec::State::Loading});
        return;
    }
    if (!thumbnail_) thumbnail_.emplace(application.main_window().draw_context().vector_drawing);
    thumbnail_->set_texture(texture);
    canvas->set_thumbnail(&*thumbnail_);
}

void DevelopWorkspace::install(const vantrel::Result<std::unique_ptr<ExifData>*>& exif,
                               const vantrel::ds::ColorInfo& colors) {
    state_ = State::installed;
    installing_.reset();
    const auto photo = edit_->photo();
    image_size_ = {static_cast<float>(colors.width), static_cast<float>(colors.height)};
    edit_->fill_as_shot_white_balance(*edit_->adjustments);
    update_adjustments_panel(*edit_->adjustments);
    show_white_balance(colors);
    update_ai_panel(*photo);
    canvas->set_rating(edit_->rating);
    canvas->set_rejected(edit_->rejected);
    canvas->gedit.linear_gradients = &edit_->adjustments->linear_gradients;
    canvas->gedit.elliptical_gradients = &edit_->adjustments->elliptical_gradients;
    zoom_to_mouse(Zoom::fit, true);
    show_shot(exif ? (*exif)->get() : nullptr);
    if (exif) show_lens(***exif);
    adjustments_panel->request_update(true, true);
    application.event_bus().e_develop_edit_changed(edit_);
}

void DevelopWorkspace::show_white_balance(const vantrel::ds::ColorInfo& colors) {
    const Eigen::Vector2d as_shot(colors.illuminant_guess[0], colors.illuminant_guess[1]);
    const auto white = color::xyToTemperatureTint(as_shot, color::active_tint_model);
    adjustments_panel->illuminant_picker->default_value = as_shot;
    adjustments_panel->source_temperature_slider->default_value = static_cast<float>(white.temperature_k);
    adjustments_panel->source_tint_slider->default_value = static_cast<float>(white.tint);
    const Eigen::Vector2d daylight = color::whiteD65xy();
    adjustments_panel->illuminant_picker->samples =
        vantrel::ds::interpolate_color_matrix(colors, daylight.x(), daylight.y());
}

void DevelopWorkspace::show_failure(const vantrel::Error& error) {
    spdlog::error("{} cannot be shown. {}", edit_->name, error);
    if (state_ == State::loading) {
        state_ = State::failed;
        image_size_ = {};
        show_shot(nullptr);
    }
    installing_.reset();
    histogram->flags.visible = false;
    canvas->loading = false;
    std::string message = fmt::format("\U000F0026 {} can't be shown.", edit_->name);
    if (!error.message.empty()) message += "\n" + error.message;
    if (!error.reason.empty()) message += "\n" + error.reason;
    canvas->set_image_spec({.state = kiv::ImageSpec::State::Missing, .message = std::move(message)});
    update_modified_markers();
    application.main_window().redraw_if_workspace(develop_workspace);
}

void DevelopWorkspace::update_ai_panel(photo::Photo& photo) {
    const ai::PhotoFeatures* const features = photo.features();
    canvas->set_photo_features(features, false);
    if (features != nullptr) {
        ai_panel->show_image_quality(*features);
    } else {
        ai_panel->clear_image_quality();
    }
    if (photo.prediction) {
        ai_panel->show_edit_quality(*photo.prediction);
    } else {
        ai_panel->clear_edit_quality();
    }
}

void DevelopWorkspace::show_shot(const ExifData* exif) {
    const components::ShotTexts texts = exif != nullptr ? components::describe_shot(*exif) : components::ShotTexts{};
    shot_numbers_left_->show(texts.numbers);
    shot_numbers_right_->show(texts.numbers);
    // What is unknown takes up no room.
    shot_lines_->clear();
    const auto add_line = [&](const std::string& text) {
        if (!text.empty()) shot_lines_->add<kiv::Label>(text)->wrap = true;
    };
    add_line(texts.date_time);
    add_line(texts.camera);
    add_line(texts.lens);
    add_line(texts.author);
    if (edit_) add_line("\U000F021F " + edit_->name);
    if (image_size_.x > 0) add_line(fmt::format("\U000F0A24 {:.0f} x {:.0f}", image_size_.x, image_size_.y));
    const int lines = static_cast<int>(shot_lines_->children.size());
    shot_lines_->layout_strategy =
        lines == 0 ? nullptr : kiv::make_grid_layout({.rows = lines, .spacing = {6, 6}, .flexible_x = true});
    root->request_update(true, true);
}

// Lens correction

void DevelopWorkspace::show_lens(const ExifData& exif) {
    const auto* const database = value_if_ready(application.lens_database());
    if (database == nullptr) return;
    const auto photo = edit_->photo();
    lens_chooser_->set_database(*database);
    // The search overwrites the photo's choice.
    const LensFunLens* const chosen = components::find_lens(*database, photo->lens_maker, photo->lens_model);
    lens_chooser_->show(photo->lookup_lens_correction(*database, exif), chosen);
    if (apply_lens()) application.event_bus().e_edit_adjusted(edit_, groups::lens_correction, true);
}

bool DevelopWorkspace::apply_lens() {
    lens_chooser_->mark_corrections();
    const auto* const database = value_if_ready(application.lens_database());
    if (database == nullptr) return false;
    const auto photo = edit_->photo();
    auto& engine = application.engine();
    const auto exif = photo->get_exif_data(engine.jobs(), engine.camera_metadata_resource());
    LensSetting setting{.distance = 3};
    if (const auto* const record = value_if_ready(exif)) {
        setting.focal = static_cast<float>((*record)->focal_length.value.value());
        setting.f_number = static_cast<float>((*record)->f_number.value.value());
    }
    const components::AdjustmentsPanel& panel = *adjustments_panel;

    const vantrel::LensCorrection before = edit_->adjustments->lens_correction;
    photo->lower_lens_correction(*edit_->adjustments, *database,
                                 {.camera = photo->lens_camera,
                                  .lens = lens_chooser_->lens(),
                                  .setting = setting,
                                  .distortion = panel.distortion_checkbox->checked,
                                  .vignetting = panel.vignetting_checkbox->checked,
                                  .tca = panel.tca_checkbox->checked});
    return edit_->adjustments->lens_correction != before;
}

// Controls and edit

void DevelopWorkspace::panel_changed(bool commit, std::uint64_t changed) {
    // The controls still belong to the photo before, or to a preset.
    if (!is_installed() || preset_previewed_) return;
    read_adjustments(*adjustments_panel, changed, *edit_->adjustments);
    if ((changed & groups::lens_correction) != 0) apply_lens();
    edit_->adjustments->modified_groups |= changed;
    // Lines to compose by, and what lies outside the crop, while it is being changed.
    if ((changed & (groups::crop_rotation | groups::crop_position)) != 0) crop_guides_fade.start(commit ? 0 : 1);
    panel_broadcast_ = true;
    application.event_bus().e_edit_adjusted(edit_, changed, commit);
    panel_broadcast_ = false;
}

void DevelopWorkspace::update_adjustments_panel(const vantrel::AdjustmentsModel& model) {
    if (panel_broadcast_ || !is_installed()) return;
    preset_previewed_ = false;
    components::AdjustmentsPanel& panel = *adjustments_panel;
    show_adjustments(panel, model);
    const auto photo = edit_->photo();
    panel.distortion_checkbox->checked = photo->distortion;
    panel.vignetting_checkbox->checked = photo->vignetting;
    panel.tca_checkbox->checked = photo->tca;
    update_modified_markers();
}

void DevelopWorkspace::preview_preset(const vantrel::AdjustmentsModel* preset) {
    if (!is_installed()) return;
    update_adjustments_panel(preset != nullptr ? *preset : *edit_->adjustments);
    adjustments_panel->highlight(preset != nullptr ? preset->modified_groups : 0);
    preset_previewed_ = preset != nullptr;
}

void DevelopWorkspace::rate(int stars) {
    if (!edit_) return;
    // A click on the rating that the photo has takes it away.
    edit_->rating = static_cast<std::int8_t>(stars == canvas->rating->value ? 0 : stars);
    application.event_bus().e_edit_metadata_changed(edit_);
}

void DevelopWorkspace::finish_change(std::uint64_t changed) {
    zoom_to_mouse(Zoom::fit, true);
    application.event_bus().e_edit_adjusted(edit_, changed, true);
}

void DevelopWorkspace::turn(void (photo::Edit::*rotate)()) {
    if (!is_installed()) return;
    // An orientation that came with a preset becomes the photo's own, which the rotation turns.
    auto& orientation = edit_->adjustments->orientation;
    if (orientation.value >= 1) edit_->photo()->user_specified_orientation = orientation.value;
    orientation.set(photo::Photo::no_orientation);
    (edit_.get()->*rotate)();
    finish_change(groups::orientation);
}

void DevelopWorkspace::rotate_left() { turn(&photo::Edit::rotate_left); }
void DevelopWorkspace::rotate_right() { turn(&photo::Edit::rotate_right); }

void DevelopWorkspace::reset_all() {
    if (!is_installed()) return;
    const auto photo = edit_->photo();
    edit_->adjustments->reset_all();
    photo->reset_lens_correction();
    photo->user_specified_orientation = edit_->adjustments->orientation.value;
    finish_change(groups::all);
}

void DevelopWorkspace::paste_from_previous() {
    const auto& sequence = application.sequence();
    if (!sequence || !is_installed()) return;
    const int index = sequence->index_of(edit_.get());
    if (index < 1) return;
    edit_->adjustments->copy_all_from(*sequence->visible_edits[static_cast<std::size_t>(index - 1)]->adjustments);
    edit_->photo()->user_specified_orientation = edit_->adjustments->orientation.value;
    finish_change(groups::all);
}

void DevelopWorkspace::export_current() {
    if (edit_) application.exporter().export_beside_photo(edit_);
}

// The view

void DevelopWorkspace::zoom_to_mouse(Zoom zoom, bool immediate, kiv::Vector2f mouse) {
    if (!edit_) return;
    if (image_size_.x <= 1 || image_size_.y <= 1) {
        spdlog::warn("Zoom to mouse cancelled: no image size available.");
        return;
    }
    const float pixel_ratio = application.main_window().gui_and_pixel_scale().pixel;
    const kiv::Vector2f pixels = canvas->size * pixel_ratio;
    const vantrel::PhotoProperties photo{.orientation = edit_->photo()->orientation()};
    vantrel::ViewGeometry geometry;
    geometry.crop = edit_->adjustments->crop_geometry();
    const vantrel::ResolvedOutputSize fitted(
        geometry, static_cast<std::uint32_t>(image_size_.x), static_cast<std::uint32_t>(image_size_.y), 0,
        edit_->adjustments->shown_orientation(photo), static_cast<int>(pixels.x), static_cast<int>(pixels.y));
    if (zoom == Zoom::fit) {
        set_view(immediate, {0, 0}, fitted.fit_factor * components::PhotoCanvas::fitted_share);
    } else {
        set_view(immediate, (mouse - canvas->size / 2) * (pixel_ratio / fitted.fit_factor), 1);
    }
}

void DevelopWorkspace::set_view(bool immediate, kiv::Vector2f pan, float zoom) {
    const bool x_changed = view_pan_x.set(pan.x, immediate);
    const bool y_changed = view_pan_y.set(pan.y, immediate);
    const bool zoom_changed = view_zoom.set(zoom, immediate);
    if (x_changed || y_changed || zoom_changed) application.main_window().redraw_if_workspace(develop_workspace);
}

bool DevelopWorkspace::is_preset_panel_visible() const { return !outer_pane_->collapsed(); }
bool DevelopWorkspace::is_adjustments_panel_visible() const { return !inner_pane_->collapsed(); }

void DevelopWorkspace::set_preset_panel_visible(bool visible) {
    outer_pane_->set_collapsed(!visible);
    root->request_update(true, true);
}

void DevelopWorkspace::set_adjustments_panel_visible(bool visible) {
    inner_pane_->set_collapsed(!visible);
    root->request_update(true, true);
}

}  // namespace quillfaren::ui::workspaces
