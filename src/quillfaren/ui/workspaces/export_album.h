#pragma once

namespace quillfaren {

class Application;

namespace ui::workspaces {

/// Opens the form that exports the selected photos as an album. They are the ones selected now, whatever the user
/// selects or opens before the form is complete.
void open_export_album_ui(Application& application);

}  // namespace ui::workspaces
}  // namespace quillfaren
