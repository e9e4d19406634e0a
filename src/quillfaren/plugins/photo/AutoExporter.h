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

    void e_develop_edit_changed(const std::shared_ptr<quillfaren::photo::Edit>& edit) override;
    void e_switched_to_grid() override;
    void e_app_sequence_changed() override;

    BoolSetting export_automatic{"export_automatic", false};

private:
    bool is_export_due() const { return export_automatic.get() && current_edit_ && !exported_; }

    /// The one that Develop has shown last.
    std::shared_ptr<quillfaren::photo::Edit> current_edit_;
    /// Already, when the Grid was shown.
    bool exported_ = false;
};

}  // namespace quillfaren::plugins::photo
