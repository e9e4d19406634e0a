#pragma once

#include <filesystem>
#include <functional>
#include <set>

#include "quillfaren/export/provide_folder.h"

namespace quillfaren {

class Application;

namespace ui::workspaces {

/// Opens the form that exports the selected photos as an album. They are the ones selected now, whatever the user
/// selects or opens before the form is complete.
void open_export_album_ui(Application& application);

/// Has a worker create the folders that are missing, and then calls `act`: later on a slow drive, or never if the user
/// cancels.
void act_on_folders(Application& application, std::set<std::filesystem::path> folders, MissingParents missing_parents,
                    std::function<void(const vantrel::Result<void>&)> act);

}  // namespace ui::workspaces
}  // namespace quillfaren
