#include "quillfaren/startup_resources.h"

#include <SDL3/SDL_surface.h>
#include <SDL3/SDL_video.h>
#include <spdlog/spdlog.h>

#include "quillfaren/Application.h"
#include "quillfaren/diagnostics/logging.h"
#include "vantrel/common/resource_path.h"
#include "vantrel/jrs/JobSystem.h"

namespace quillfaren {
namespace {

namespace jrs = vantrel::jrs;

std::shared_ptr<jrs::Job> make_startup_job(jrs::JobSystem& jobs, const char* name) {
    auto job = jrs::make_job(jobs, name);
    job->priority = Application::startup_priority;
    return job;
}

}  // namespace

jrs::ResRef<Icon> load_icon_in_background(jrs::JobSystem& jobs) {
    auto icon = jrs::make_resource<Icon>(jobs, "app_icon");
    const auto job = make_startup_job(jobs, "load icon");
    job->set_products(icon);
    job->set_task([](jrs::ResRef<Icon>& product) {
        auto loaded = load_icon(vantrel::resource_path("res/quillfaren/logo.png"));
        if (!loaded) spdlog::warn("The program's icon is missing. {}", loaded.error());
        product.produce(loaded ? *std::move(loaded) : Icon{});
    });
    job->submit();
    return icon;
}

void set_window_icon_when_loaded(jrs::JobSystem& jobs, const jrs::ResRef<Icon>& icon, SDL_Window* window) {
    const auto job = make_startup_job(jobs, "set icon");
    job->kind = jrs::Job::Kind::GPU;
    job->weight = 0.001f;
    job->set_dependencies(icon);
    job->set_task([window](const Icon& loaded) {
        if (loaded.rgba.empty()) return;
        spdlog::trace("Setting WindowIcon...");
        SDL_Surface* surface = SDL_CreateSurfaceFrom(
            static_cast<int>(loaded.width), static_cast<int>(loaded.height), SDL_PIXELFORMAT_RGBA32,
            const_cast<std::uint8_t*>(loaded.rgba.data()), static_cast<int>(loaded.width) * 4);
        SDL_SetWindowIcon(window, surface);
        spdlog::trace("Set WindowIcon");
        SDL_DestroySurface(surface);
    });
    job->submit();
}

jrs::ResRef<LensFunDatabase> load_lens_database_in_background(jrs::JobSystem& jobs) {
    auto database = jrs::make_resource<LensFunDatabase>(jobs, "lensfun_db");
    const auto job = make_startup_job(jobs, "load lensfun database");
    job->set_products(database);
    job->set_task([](jrs::ResRef<LensFunDatabase>& product) {
        if (auto loaded = load_lensfun_database()) {
            product.produce(*std::move(loaded));
        } else {
            log::lensfun().error("Lenses cannot be corrected. {}", loaded.error());
            product.set_failed(loaded.error());
        }
    });
    job->submit();
    return database;
}

}  // namespace quillfaren
