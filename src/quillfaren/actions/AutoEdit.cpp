#include "quillfaren/actions/AutoEdit.h"

#include <spdlog/spdlog.h>

#include <algorithm>

#include "quillfaren/Application.h"
#include "quillfaren/actions/edit_actions.h"
#include "quillfaren/ai/automatic_edit.h"
#include "quillfaren/photo/Photo.h"
#include "vantrel/adjustments/restrain_settings.h"
#include "vantrel/jrs/JobSystem.h"

namespace quillfaren {

struct AutoEdit::Lesson {
    ai::LearnedParameters sums = ai::LearnedParameters::Zero();
    int learned_count = 0;
    int failed_count = 0;
    /// Edits that still wait for their photo's features.
    int pending_count = 0;
};

struct AutoEdit::Due {
    struct Repeated {
        std::uint64_t groups;
        std::function<void(Model&)> change;
    };

    /// The one that is looked at. Holding it has the edit finished when another folder is opened.
    std::shared_ptr<photo::Photo> photo;
    vantrel::jrs::ResRef<ai::PhotoFeatures> features;
    vantrel::jrs::ResRef<Lesson> lesson;
    /// Whose settings they are; null for a copy that nobody shows.
    std::shared_ptr<photo::Edit> edit;
    std::shared_ptr<Model> settings;
    /// Those that are still to be set.
    std::uint64_t groups = 0;
    /// What the user has done on top, the oldest first.
    std::vector<Repeated> repeated{};
    vantrel::jrs::ResRef<vantrel::jrs::Signal> finished{};
};

namespace {

namespace groups = vantrel::adjustment_groups;
namespace jrs = vantrel::jrs;
using photo::Edit;
using vantrel::Result;

/// The settings that the automatic edit writes.
constexpr std::uint64_t automatic_groups = groups::base_exposure | groups::white_level | groups::white_balance;

/// `count` is how many have failed with this one.
void tell_failure(Application& application, const char* what, const Edit& edit, const vantrel::Error& error,
                  int count) {
    spdlog::warn("{} failed for {}. {}", what, edit.name, error);
    application.show_status_message(
        fmt::format("{} failed for {}.", what, count == 1 ? edit.name : fmt::format("{} photos", count)));
}

}  // namespace

AutoEdit::AutoEdit(Application& application) : application_(application) {}
AutoEdit::~AutoEdit() = default;

void AutoEdit::edit() {
    if (!lesson_) {
        lesson_ = jrs::make_resource<Lesson>(application_.engine().jobs(), "learned_parameters");
        lesson_.produce({});
    }
    if (due_.empty()) failed_count_ = 0;
    const auto edits = edits_to_change(application_);
    for (const auto& target : edits) {
        overrule(*target->adjustments, automatic_groups);
        submit(std::make_shared<Due>(Due{.photo = target->photo(),
                                         .features = application_.extract_features(target->photo()),
                                         .lesson = lesson_,
                                         .edit = target,
                                         .settings = target->adjustments,
                                         .groups = automatic_groups}));
    }
    if (edits.size() > 1) application_.show_status_message(fmt::format("AutoEdit for {} photos", edits.size()));
}

void AutoEdit::submit(const std::shared_ptr<Due>& due) {
    auto& jobs = application_.engine().jobs();
    const std::string name = due->photo->path.filename();
    due->finished = jrs::make_resource<jrs::Signal>(jobs, "automatic edit finished", name);
    due_.emplace(due->settings.get(), due);

    // A photo that was moved away meanwhile must not get a second sidecar in its old place.
    const auto is_gone = jrs::make_resource<bool>(jobs, "photo is gone", name);
    const auto look = jrs::make_job(jobs, "look for photo", name);
    look->set_dependencies(jrs::optional(due->features), due->lesson);
    look->set_products(is_gone);
    look->set_task([target = due->edit ? due->edit->photo()->path : std::filesystem::path()](
                       const Result<ai::PhotoFeatures*>&, const Lesson&, jrs::ResRef<bool>& product) {
        std::error_code unknown;
        product.produce(!target.empty() && !std::filesystem::exists(target, unknown));
    });

    const auto job = jrs::make_gpu_job(jobs, {}, "auto_edit", name);
    job->set_dependencies(jrs::optional(due->features), due->lesson, is_gone);
    job->set_task([this, due](const Result<ai::PhotoFeatures*>& features, const Lesson& lesson, const bool& gone) {
        const vantrel::Error error{.context = "photo", .message = "The file is gone."};
        finish(due, gone ? error : features, lesson);
        due->finished.produce();
    });
    look->submit();
    job->submit();
}

void AutoEdit::finish(const std::shared_ptr<Due>& due, const Result<ai::PhotoFeatures*>& features,
                      const Lesson& lesson) {
    const auto [begin, end] = due_.equal_range(due->settings.get());
    const auto entry = std::find_if(begin, end, [&](const auto& candidate) { return candidate.second == due; });
    // The user has set all of it.
    if (entry == end) return;
    due_.erase(entry);
    auto suggested = features ? ai::suggest_edit(**features, lesson.sums) : features.error();
    if (suggested) {
        apply(*due, *suggested);
    } else if (due->edit) {
        tell_failure(application_, "AutoEdit", *due->edit, suggested.error(), ++failed_count_);
    }
}

void AutoEdit::apply(const Due& due, const ai::AutomaticEdit& suggested) {
    const auto change = [&](Model& model) {
        if ((due.groups & groups::white_level) != 0) model.white_level.set(suggested.white_level);
        if ((due.groups & groups::base_exposure) != 0) model.base_exposure.set(suggested.base_exposure);
        if ((due.groups & groups::white_balance) != 0) {
            model.source_illuminant = {vantrel::SourceIlluminant::Mode::auto_edit, suggested.source_illuminant};
        }
        for (const auto& repeated : due.repeated) repeated.change(model);
    };
    if (!due.edit) {
        change(*due.settings);
        vantrel::restrain_settings(*due.settings, due.groups);
        due.settings->modified_groups |= due.groups;
        return;
    }
    if (due.photo == due.edit->photo()) {
        due.photo->prediction = std::make_shared<ai::EnsemblePrediction>(suggested.prediction);
        due.edit->edit_quality = static_cast<float>(suggested.prediction.edit_quality());
    }
    shift_edit(application_, due.edit, due.groups, true, change);
}

std::size_t AutoEdit::due_count() const {
    return static_cast<std::size_t>(
        std::ranges::count_if(due_, [](const auto& entry) { return entry.second->edit != nullptr; }));
}

std::set<std::filesystem::path> AutoEdit::due_photos() const {
    std::set<std::filesystem::path> photos;
    for (const auto& [settings, due] : due_) {
        if (due->edit) photos.insert(due->edit->photo()->path);
    }
    return photos;
}

void AutoEdit::overrule(const Model& settings, std::uint64_t changed) {
    auto [next, end] = due_.equal_range(&settings);
    while (next != end) {
        Due& due = *next->second;
        due.groups &= ~changed;
        std::erase_if(due.repeated, [&](const auto& repeated) { return (repeated.groups & due.groups) == 0; });
        next = due.groups == 0 ? due_.erase(next) : std::next(next);
    }
}

void AutoEdit::repeat(const Model& settings, std::uint64_t changed, const std::function<void(Model&)>& change) {
    const auto [begin, end] = due_.equal_range(&settings);
    for (auto entry = begin; entry != end; ++entry) {
        if ((entry->second->groups & changed) != 0) entry->second->repeated.push_back({changed, change});
    }
}

AutoEdit::Finished AutoEdit::hand_on(const Model& source, std::uint64_t copied, const std::shared_ptr<Model>& copy) {
    return hand_on(source, copied, copy, nullptr);
}

AutoEdit::Finished AutoEdit::hand_on(const Model& source, std::uint64_t copied, const std::shared_ptr<Edit>& copy) {
    return hand_on(source, copied, copy->adjustments, copy);
}

AutoEdit::Finished AutoEdit::hand_on(const Model& source, std::uint64_t copied, const std::shared_ptr<Model>& copy,
                                     const std::shared_ptr<Edit>& edit) {
    std::vector<std::shared_ptr<Due>> handed_on;
    const auto [begin, end] = due_.equal_range(&source);
    for (auto entry = begin; entry != end; ++entry) {
        auto due = std::make_shared<Due>(*entry->second);
        due->edit = edit;
        due->settings = copy;
        due->groups &= copied;
        std::erase_if(due->repeated, [&](const auto& repeated) { return (repeated.groups & due->groups) == 0; });
        if (due->groups != 0) handed_on.push_back(std::move(due));
    }
    Finished finished;
    for (const auto& due : handed_on) {
        submit(due);
        finished.push_back(due->finished);
    }
    return finished;
}

void AutoEdit::learn() {
    const auto finished = jrs::make_resource<Lesson>(application_.engine().jobs(), "learned_parameters");
    const auto lesson = std::make_shared<Lesson>();
    lesson->pending_count = application_.for_each_target_edit([&](Application& app, const std::shared_ptr<Edit>& edit) {
        const auto example = std::make_shared<Model>(*edit->adjustments);
        const auto job = jrs::make_gpu_job(app.engine().jobs(), {}, "learn auto edit", edit->name);
        job->set_dependencies(jrs::optional(app.extract_features(edit->photo())));
        for (const auto& due : hand_on(*edit->adjustments, automatic_groups, example)) job->add_dependency(due);
        job->set_task([&app, edit, example, lesson, finished](const Result<ai::PhotoFeatures*>& features) {
            const auto learned = features ? ai::learn_from_edit(**features, *example) : features.error();
            if (learned) {
                lesson->sums += *learned;
                const int count = ++lesson->learned_count;
                app.show_status_message(
                    fmt::format("AutoEdit has learned from {} {}.", count, count == 1 ? "photo" : "photos"));
            }
            if (--lesson->pending_count == 0) finished.produce(*lesson);
            if (learned) return jrs::Job::Status::SUCCESS;
            tell_failure(app, "Learning", *edit, learned.error(), ++lesson->failed_count);
            return jrs::Job::Status::FAILED;
        });
        job->submit();
    });
    if (lesson->pending_count > 0) lesson_ = finished;
}

}  // namespace quillfaren
