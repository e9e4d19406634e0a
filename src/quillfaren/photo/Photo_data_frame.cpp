#include "quillfaren/photo/Photo.h"
#include "vantrel/datasource/DataSource.h"

namespace quillfaren::photo {

std::shared_ptr<vantrel::EngineDataFrame> Photo::data_frame(vantrel::Engine& engine) {
    return data_frame_.get_or_create([&] {
        auto frame = engine.create_data_frame(vantrel::ds::make_raw_file_data_source(engine.camera_metadata(), path));
        frame->priority_callback = create_priority_indicator(shared_from_this());
        return frame;
    });
}

}  // namespace quillfaren::photo
