#include "quillfaren/plugins/commands/ExportCommand.h"

#include <fmt/format.h>

#include <memory>
#include <set>
#include <vector>

#include "quillfaren/Application.h"
#include "quillfaren/actions/Command.h"
#include "quillfaren/export/Exporter.h"
#include "quillfaren/photo/Photo.h"
#include "quillfaren/text/text.h"
#include "quillfaren/ui/workspaces/export_album.h"
#include "vantrel/common/utf8.h"

namespace quillfaren::plugins::commands {
namespace {

using quillfaren::photo::Edit;

CommandResult export_photos(const std::string& line, Application& application) {
    auto settings = application.exporter().default_settings();
    if (count_command_arguments(line) == 1) {
        const auto argument = get_command_argument(line, 0);
        const auto quality = parse_int(argument);
        if (!quality || *quality < 1 || *quality > 100) {
            return CommandResult::failure(fmt::format("The quality is a number from 1 to 100, not \"{}\"", argument));
        }
        settings.quality = static_cast<std::uint8_t>(*quality);
    }
    application.for_each_target_edit([&](Application&, const std::shared_ptr<Edit>& edit) {
        application.exporter().export_beside_photo(edit, settings);
    });
    return {};
}

CommandResult export_album(const std::string& line, Application& application) {
    if (count_command_arguments(line) == 0) {
        quillfaren::ui::workspaces::open_export_album_ui(application);
        return {};
    }
    constexpr std::size_t max_album_name_bytes = 90;
    const auto album = get_command_argument(line, 0);
    ExportNaming naming{.folder = {},
                        .prefix = std::string{vantrel::utf8::truncate(album, max_album_name_bytes)} + "_",
                        .digits = 3,
                        .start = 1};
    std::vector<std::shared_ptr<Edit>> edits;
    std::set<std::filesystem::path> folders;
    const auto folder_of = [](const Edit& edit) { return edit.photo()->path.parent_path() / "export_album"; };
    application.for_each_target_edit([&](Application&, const std::shared_ptr<Edit>& edit) {
        edits.push_back(edit);
        folders.insert(folder_of(*edit));
    });
    const CommandReport report(application);
    quillfaren::ui::workspaces::act_on_folders(
        application, std::move(folders), MissingParents::fail,
        [=, &application](const vantrel::Result<void>& provided) mutable {
            if (!provided) return report.tell(CommandResult::failure(provided.error().message));
            for (int index = 0; const auto& edit : edits) {
                naming.folder = folder_of(*edit);
                application.exporter().export_numbered(edit, index++, naming,
                                                       application.exporter().default_settings());
            }
        });
    return report.end_command();
}

}  // namespace

ExportCommand::ExportCommand(Application& owner) : Plugin(owner, "ExportCommand") {
    commands = {make_command(grid_workspace | develop_workspace, {"export"}, export_photos),
                make_command(grid_workspace, {"export_album"}, export_album)};
}

}  // namespace quillfaren::plugins::commands
