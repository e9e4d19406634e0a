#include "quillfaren/rendering/Handles.h"

#include "vantrel/common/assertion.h"
#include "vantrel/jrs/Job.h"
#include "vantrel/pipeline/PipelinePrepareHandle.h"

namespace quillfaren {

void EditFrameHandle::add_dependencies(vantrel::jrs::Job& job) const {
    job.add_dependency(data_frame->color_info);
    for (const auto& lod : lods) {
        if (lod) job.add_dependency(lod);
    }
}

vantrel::EngineFrame& EditPrepareHandle::view() const { return *pipeline_prepare_handle->frame; }

void EditPrepareHandle::add_dependencies(vantrel::jrs::Job& job) const {
    frame.add_dependencies(job);
    VANTREL_ASSERT(pipeline_prepare_handle != nullptr, "Pipeline prepare handle null");
    pipeline_prepare_handle->add_dependencies(job);
}

void EditRenderHandle::add_dependencies(vantrel::jrs::Job& job) const {
    prepare.add_dependencies(job);
    job.add_dependency(signal);
}

}  // namespace quillfaren
