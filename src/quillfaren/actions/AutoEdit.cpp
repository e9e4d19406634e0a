#include "quillfaren/actions/AutoEdit.h"

#include <spdlog/spdlog.h>

#include "quillfaren/Application.h"
#include "quillfaren/actions/edit_actions.h"
#include "quillfaren/ai/automatic_edit.h"
#include "quillfaren/photo/Photo.h"
#include "vantrel/jrs/JobSystem.h"

namespace quillfaren {

struct AutoEdit::Lesson {
    ai::LearnedParameters sums = ai::LearnedParameters::Zero();
    int learned_count = 0;
    /// Edits that still wait for their photo's features.
    int pending_count = 0;
};

namespace {

namespace groups = vantrel::adjustment_groups;
namespace jrs = vantrel::jrs;
using photo::Edit;
using vantrel::Result;
using vantrel::SourceIlluminant;

/// The settings that the automatic edit writes.
struct Settings {
    explicit Settings(const vantrel::AdjustmentsModel& adjustments)
        : exposure(adjustments.base_exposure.value, adjustments.white_level.value) {
        // The camera's guess is filled in at any time, and is nothing that the user did.
        if (adjustments.source_illuminant.mode != SourceIlluminant::Mode::camera_guess) {
            light = adjustments.source_illuminant.xy;
        }
    }

    std::pair<float, float> exposure;
    std::optional<Eigen::Vector2d> light;
};

jrs::Job::Status tell_failure(Application& application, const char* what, const Edit& edit,
                              const vantrel::Error& error) {
    spdlog::warn("{} failed for {}. {}", what, edit.name, error);
    application.show_status_message(fmt::format("{} failed for {}.", what, edit.name));
    return jrs::Job::Status::FAILED;
}

/// Leaves alone what the user has changed since `asked_for`.
void apply(Application& application, const std::shared_ptr<Edit>& edit, const ai::AutomaticEdit& suggested,
           const Settings& asked_for) {
    const Settings now(*edit->adjustments);
    const bool sets_exposure = now.exposure == asked_for.exposure, sets_light = now.light == asked_for.light;
    const std::uint64_t changed =
        (sets_exposure ? groups::base_exposure | groups::white_level : 0) | (sets_light ? groups::white_balance : 0);
    if (changed == 0) return;
    edit->photo()->prediction = std::make_shared<ai::EnsemblePrediction>(suggested.prediction);
    edit->edit_quality = static_cast<float>(suggested.prediction.edit_quality());
    adjust_edit(application, edit, changed, true, [&](vantrel::AdjustmentsModel& adjustments) {
        if (sets_exposure) {
            adjustments.white_level.set(suggested.white_level);
            adjustments.base_exposure.set(suggested.base_exposure);
        }
        if (sets_light)
            adjustments.source_illuminant = {SourceIlluminant::Mode::auto_edit, suggested.source_illuminant};
    });
}

}  // namespace

void AutoEdit::edit() {
    if (!lesson_) {
        lesson_ = jrs::make_resource<Lesson>(application_.engine().jobs(), "learned_parameters");
        lesson_.produce({});
    }
    Application& app = application_;
    const auto edits = edits_to_change(app);
    for (const auto& target : edits) {
        const auto job = jrs::make_gpu_job(app.engine().jobs(), {}, "auto_edit", target->name);
        job->set_dependencies(jrs::optional(app.extract_features(target->photo())), lesson_);
        // Keeps the photo, so that it also ends when another folder is opened.
        job->set_task([&app, edit = target, asked_for = Settings(*target->adjustments)](
                          const Result<ai::PhotoFeatures*>& features, const Lesson& lesson) {
            const auto suggested = features ? ai::suggest_edit(**features, lesson.sums) : features.error();
            if (!suggested) return tell_failure(app, "AutoEdit", *edit, suggested.error());
            // A photo that was moved away meanwhile must not get a second sidecar in its old place.
            if (std::error_code unknown; !std::filesystem::exists(edit->photo()->path, unknown)) {
                return tell_failure(app, "AutoEdit", *edit, {.context = "photo", .message = "The file is gone."});
            }
            apply(app, edit, *suggested, asked_for);
            return jrs::Job::Status::SUCCESS;
        });
        job->submit();
    }
    if (edits.size() > 1) app.show_status_message(fmt::format("AutoEdit for {} photos", edits.size()));
}

void AutoEdit::learn() {
    const auto finished = jrs::make_resource<Lesson>(application_.engine().jobs(), "learned_parameters");
    const auto lesson = std::make_shared<Lesson>();
    lesson->pending_count = application_.for_each_target_edit([&](Application& app, const std::shared_ptr<Edit>& edit) {
        const auto job = jrs::make_gpu_job(app.engine().jobs(), {}, "learn auto edit", edit->name);
        job->set_dependencies(jrs::optional(app.extract_features(edit->photo())));
        job->set_task(
            [&app, edit, example = *edit->adjustments, lesson, finished](const Result<ai::PhotoFeatures*>& features) {
                const auto learned = features ? ai::learn_from_edit(**features, example) : features.error();
                if (learned) {
                    lesson->sums += *learned;
                    const int count = ++lesson->learned_count;
                    app.show_status_message(
                        fmt::format("AutoEdit has learned from {} {}.", count, count == 1 ? "photo" : "photos"));
                }
                if (--lesson->pending_count == 0) finished.produce(*lesson);
                return learned ? jrs::Job::Status::SUCCESS : tell_failure(app, "Learning", *edit, learned.error());
            });
        job->submit();
    });
    if (lesson->pending_count > 0) lesson_ = finished;
}

}  // namespace quillfaren
