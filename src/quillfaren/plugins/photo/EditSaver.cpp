#include "quillfaren/plugins/photo/EditSaver.h"

#include <fmt/format.h>

#include <utility>

#include "quillfaren/Application.h"
#include "quillfaren/photo/Photo.h"
#include "vantrel/Engine.h"
#include "vantrel/jrs/JobSystem.h"

namespace quillfaren::plugins::photo {
namespace {

namespace jrs = vantrel::jrs;
using quillfaren::photo::Edit;
using quillfaren::photo::Photo;

/// The user's work goes before all loading and rendering.
constexpr int save_priority = 100'000;
/// Enough for every worker. The others wait as photos, which may still change.
constexpr std::size_t most_at_once = 32;

}  // namespace

EditSaver::EditSaver(Application& owner) : Plugin(owner, "EditSaver") {
    event_mask = application_events | edit_events | photo_feature_events;
}

EditSaver::~EditSaver() {
    // The jobs have ended by now, or were called off.
    for (const auto& [photo, written] : being_written_) changed_.insert(photo);
    for (const PhotoPtr& photo : changed_) {
        if (const auto saved = photo->save_sidecar(); !saved) application.report_error(saved.error(), {});
    }
}

void EditSaver::e_edit_adjusted(const std::shared_ptr<Edit>& edit, std::uint64_t /*groups*/, bool commit) {
    if (commit) changed_.insert(edit->photo());
}
void EditSaver::e_edit_metadata_changed(const std::shared_ptr<Edit>& edit) { changed_.insert(edit->photo()); }
void EditSaver::e_edit_commit(const std::shared_ptr<Edit>& edit) {
    // Comes for each photo that was looked at. On a write-protected card that must be possible without a complaint.
    const PhotoPtr photo = edit->photo();
    if (photo->has_unsaved_work()) changed_.insert(photo);
}
void EditSaver::e_photo_features_changed(const std::shared_ptr<Photo>& photo) { changed_.insert(photo); }

void EditSaver::update(float /*elapsed_seconds*/) {
    collect_written();
    start_writing();
    if (changed_.empty() && being_written_.empty()) report_failures();
}

void EditSaver::finish() {
    while (!changed_.empty() || !being_written_.empty()) {
        start_writing();
        being_written_.begin()->second.wait();
        collect_written();
    }
    report_failures();
}

void EditSaver::start_writing() {
    auto& jobs = application.engine().jobs();
    for (auto next = changed_.begin(); next != changed_.end() && being_written_.size() < most_at_once;) {
        const PhotoPtr photo = *next;
        // Its file belongs to the job that writes it.
        if (being_written_.contains(photo)) {
            ++next;
            continue;
        }
        next = changed_.erase(next);
        const auto written = jrs::make_resource<jrs::Signal>(jobs, "sidecar written", photo->path.string());
        const auto job = jrs::make_job(jobs, "write sidecar", photo->path.string());
        job->priority = save_priority;
        job->set_products(written);
        job->set_task([write = photo->sidecar_writer()](jrs::ResRef<jrs::Signal>& product) {
            if (const auto saved = write()) {
                product.produce();
            } else {
                product.set_failed(saved.error());
            }
        });
        being_written_.emplace(photo, written);
        job->submit();
    }
}

void EditSaver::collect_written() {
    std::erase_if(being_written_, [this](const auto& entry) {
        const auto& [photo, written] = entry;
        if (!written.is_ready()) return false;
        if (written.has_error()) {
            if (failed_.empty()) first_failure_ = written.result().error();
            photo->forget_saved_work();
            failed_.insert(photo);
        }
        return true;
    });
}

void EditSaver::report_failures() {
    if (failed_.empty()) return;
    const auto others = std::exchange(failed_, {}).size() - 1;
    auto failure = std::exchange(first_failure_, {});
    if (others > 0) failure.message += fmt::format("\nNor could {} other photo{}.", others, others == 1 ? "" : "s");
    application.report_error(failure, {});
}

}  // namespace quillfaren::plugins::photo
