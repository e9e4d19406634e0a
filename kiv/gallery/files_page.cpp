#include <fmt/format.h>

#include <thread>

#include "kiv/gallery/pages.h"
#include "kiv/widgets/FileBrowser.h"
#include "kiv/widgets/Label.h"
#include "kiv/widgets/PopoverSplitPane.h"
#include "kiv/widgets/Scroller.h"

namespace kiv::gallery {

std::unique_ptr<Container> files_page(Gui& /*gui*/) {
    auto page = make_page();
    auto* const panes = page->add<PopoverSplitPane>();
    panes->set_split_size(400);
    auto* const scroller = panes->set_first(std::make_unique<Scroller>());
    auto* const browser = scroller->add<FileBrowser>(FileBrowser::Options{.open_label = "Open \U000F03CC"});
    auto* const report = panes->set_second(std::make_unique<Label>("Choose a folder."));
    report->wrap = true;

    browser->task_submitter = [](FileSystemWorkerTask& task) { std::thread(std::move(task.task)).detach(); };
    browser->on_event = [report](const FileBrowserEvent& event) {
        constexpr std::array names{"Expanded", "Collapsed", "Entered", "Open"};
        report->set_text(fmt::format("{} {}", names.at(static_cast<std::size_t>(event.kind)), event.path));
        report->request_update(true, true);
    };
    browser->expand_path("/usr/share");
    return page;
}

}  // namespace kiv::gallery
