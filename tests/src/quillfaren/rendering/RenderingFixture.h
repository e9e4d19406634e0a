#pragma once

#include <cstdlib>

#include "quillfaren/rendering/EditRenderer.h"
#include "quillfaren/settings/ApplicationSettings.h"
#include "tests/src/quillfaren/rendering/make_sample_photo.h"
#include "tests/src/vantrel/EngineTest.h"

namespace quillfaren {

/// Draws edits of small photos without an application. Each test has a folder of its own.
class RenderingFixture : public vantrel::EngineTest {
protected:
    static constexpr int width = 480;
    static constexpr int height = 320;

    ~RenderingFixture() override { std::filesystem::remove_all(folder); }

    std::shared_ptr<photo::Photo> open_photo(const std::string& name) const {
        return make_sample_photo(folder / name, width, height, engine->jobs());
    }

    /// Also ends frames, as the main loop does: an export needs many.
    template <typename T>
    static void run_until_ready(const vantrel::jrs::ResRef<T>& resource) {
        while (!resource.is_ready()) {
            if (engine->jobs().run_gpu_jobs(1e6F).count == 0) std::this_thread::yield();
            engine->end_frame(gfx::FrameEnd::SubmitOnly);
        }
    }

    const std::filesystem::path folder = make_folder();
    ApplicationSettings settings{folder / "config.json"};
    EditRenderer renderer{*engine, settings};

private:
    static std::filesystem::path make_folder() {
        std::string pattern = (std::filesystem::temp_directory_path() / "rendering.XXXXXX").string();
        return ::mkdtemp(pattern.data());
    }
};

}  // namespace quillfaren
