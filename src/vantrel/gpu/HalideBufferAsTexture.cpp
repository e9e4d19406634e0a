#include "vantrel/gpu/HalideBufferAsTexture.h"

#include <span>

#include "vantrel/common/assertion.h"
#include "vantrel/jrs/Job.h"

namespace vantrel::gpu {
namespace {

constexpr int default_priority = 100;

Error upload_error(const char* message, const char* reason) {
    return {.context = "halide", .message = message, .reason = reason};
}

std::shared_ptr<jrs::Job> make_flush_job(jrs::JobSystem& jobs, const char* name, jrs::Job::Kind kind, float weight,
                                         const FlushSettings& settings) {
    auto job = jrs::make_job(jobs, name);
    job->kind = kind;
    job->weight = weight;
    job->priority_function = settings.priority_function;
    if (!settings.priority_function) job->priority = default_priority;
    return job;
}

jrs::Job::Status upload(const HalideBufferBase& buffer, Texture& texture, const jrs::ResRef<jrs::Signal>& done) {
    // A pipeline has written the buffer again since the copy to main memory, or that copy has failed.
    if (buffer.device_dirty()) {
        done.set_failed(upload_error("not uploading data to gpu.", "host buffer data is already outdated"));
        return jrs::Job::Status::CANCELLED;
    }
    if (!buffer.host) {
        done.set_failed(upload_error("could not upload texture data", "host data = nullptr"));
        return jrs::Job::Status::FAILED;
    }
    const int pitch = buffer.type.bytes() * buffer.stride(1);
    const auto size = static_cast<std::size_t>(pitch) * static_cast<std::size_t>(buffer.height());
    texture.update_2d(buffer.dim[0].min, buffer.dim[1].min, buffer.width(), buffer.height(), 0, pitch,
                      std::as_bytes(std::span(buffer.host, size)));
    return jrs::Job::Status::SUCCESS;
}

}  // namespace

int channel_count(gfx::TextureFormat format) {
    switch (format) {
        using enum gfx::TextureFormat;
        case R8:
        case R16:
        case R32F:
            return 1;
        case RG8:
        case RG16:
        case RG32F:
            return 2;
        case RGBA8:
        case RGBA16:
        case RGBA32F:
        case RGB10A2:
            return 4;
        default:
            VANTREL_ASSERT(false, "No image pipeline writes textures of this format.");
            return 0;
    }
}

void detail::flush(std::shared_ptr<HalideBufferBase> buffer, std::shared_ptr<Texture> texture,
                   const jrs::ResRef<jrs::Signal>& done, jrs::JobSystem& jobs, std::function<void()> on_uploaded,
                   const FlushSettings& settings) {
    const auto copied = jrs::make_resource<jrs::Signal>(jobs, "copied_signal");
    // Only a copy from a device needs the Halide worker. It is a single thread, which uploads of photos wait for.
    const auto copy_kind = buffer->device_dirty() ? jrs::Job::Kind::HALIDE : jrs::Job::Kind::CPU;
    const auto copy = make_flush_job(jobs, "copy_to_host", copy_kind, 0.2F, settings);
    copy->set_products(copied);
    copy->set_task([buffer](jrs::ResRef<jrs::Signal>& signal) {
        // If this fails, the buffer stays device_dirty(), and `upload` reports it.
        buffer->copy_to_host();
        signal.produce();
    });

    const auto update =
        make_flush_job(jobs, "update_texture_region", jrs::Job::Kind::GPU, settings.upload_weight, settings);
    update->set_dependencies(copied);
    update->set_products(done);
    update->set_task([buffer, texture = std::move(texture), on_uploaded = std::move(on_uploaded),
                      is_wanted = settings.is_wanted](const jrs::Signal&, jrs::ResRef<jrs::Signal>& uploaded) {
        if (is_wanted && !is_wanted()) {
            uploaded.set_failed({.context = "gpu",
                                 .message = "Nobody wants this part of the texture any more.",
                                 .system_error = std::make_error_code(std::errc::operation_canceled)});
            return jrs::Job::Status::CANCELLED;
        }
        const auto status = upload(*buffer, *texture, uploaded);
        if (status != jrs::Job::Status::SUCCESS) return status;
        on_uploaded();
        uploaded.produce();
        return status;
    });
    copy->submit();
    update->submit();
}

}  // namespace vantrel::gpu
