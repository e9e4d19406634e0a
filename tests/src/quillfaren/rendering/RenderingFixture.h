#pragma once

#include "quillfaren/rendering/EditRenderer.h"
#include "quillfaren/settings/ApplicationSettings.h"
#include "tests/TemporaryFolder.h"
#include "tests/src/quillfaren/rendering/make_sample_photo.h"
#include "tests/src/vantrel/EngineTest.h"

namespace quillfaren {

/// Draws edits of small photos without an application. Each test has a folder of its own.
class RenderingFixture : public vantrel::EngineTest {
protected:
    static constexpr int width = 480;
    static constexpr int height = 320;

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

    const TemporaryFolder folder;
    ApplicationSettings settings{folder / "config.json"};
    EditRenderer renderer{*engine, settings};
};

}  // namespace quillfaren
