#pragma once

#include <memory>

#include "quillfaren/Plugin.h"
#include "quillfaren/settings/Setting.h"

namespace quillfaren::plugins::photo {

/// Exports each photo when the user has finished developing it, which is when another one or the Grid is shown. Off
/// until the user turns it on, by the setting or by the command "autoexport".
class AutoExporter final : public Plugin {
public:
    explicit AutoExporter(Application& owner);

    using EditRef = std::shared_ptr<quillfaren::photo::Edit>;
    void e_develop_edit_changing(const EditRef& edit) override;
    void e_develop_edit_changed(const EditRef& /*edit*/) override { note_developed_edit(); }
    void e_switched_to_develop() override { note_developed_edit(); }
    void e_switched_to_grid() override;
    void e_photo_removed(const std::shared_ptr<quillfaren::photo::Photo>& photo) override;

    BoolSetting export_automatic{"export_automatic", false};

private:
    void note_developed_edit();
    void export_developed_edit();

    /// What the user has seen in Develop since the last export; null for nothing.
    EditRef unexported_;
};

}  // namespace quillfaren::plugins::photo
