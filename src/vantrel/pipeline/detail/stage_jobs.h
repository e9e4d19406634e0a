#pragma once

#include "vantrel/common/compute_api.h"
#include "vantrel/jrs/Job.h"

/// What the jobs of a render's stages have in common.
namespace vantrel::pipeline {

/// Image pipelines need the Halide worker only if they run on a device. The worker is a single thread, and uploads of
/// photos wait for it.
inline jrs::Job::Kind image_pipeline_job_kind() {
    return selected_compute_api() == ComputeAPI::None ? jrs::Job::Kind::CPU : jrs::Job::Kind::HALIDE;
}

}  // namespace vantrel::pipeline
