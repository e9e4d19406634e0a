#include "vantrel/pipeline/detail/DenoisedTexture.h"

#include "vantrel/pipeline/detail/TiledMultiscaleDenoiser.h"
#include "vantrel/pipeline/detail/source_textures.h"
#include "vantrel/pipeline/detail/stage_jobs.h"

namespace vantrel::pipeline {
namespace {

static_assert(part_alignment == TiledMultiscaleDenoiser::tile_size);

Rect rect_of(const TilePosition& tile) { return {tile.x, tile.y, tile.w, tile.h}; }

jrs::ResRef<Texels> schedule_conversion(const TilePosition& tile, TiledMultiscaleDenoiser& denoiser,
                                        const EffectRequest& request) {
    auto texels = jrs::make_resource<Texels>(request.engine.jobs(), "tile_gpu_memory");
    const auto job = jrs::make_job(request.engine.jobs(), "convert_denoised_tile_to_YCoCg", request.frame->name);
    job->kind = image_pipeline_job_kind();
    job->weight = 0.1F;
    job->priority_function = create_priority_indicator(request.frame, -1);
    job->set_dependencies(denoiser.denoised_tile(tile.lod, tile.col, tile.row));
    job->add_dependency(denoiser.plain_lod(0));
    job->set_products(texels);
    job->set_task([&engine = request.engine, photo = request.frame->data_frame, rect = rect_of(tile)](
                      const std::unique_ptr<EngineDataFrameLOD>& denoised, jrs::ResRef<Texels>& product) {
        return jrs::deliver(convert_to_texels(*denoised, rect, *photo, engine), product);
    });
    job->submit();
    return texels;
}

}  // namespace

DenoisedTexture::DenoisedTexture(std::shared_ptr<gpu::Texture> texture, const ds::ColorInfo& photo, int lod,
                                 const Rect& part)
    : texture_(std::move(texture)),
      photo_(photo),
      lod_(lod),
      part_(part),
      grid_(lod, photo.width >> lod, photo.height >> lod, TiledMultiscaleDenoiser::tile_size) {
    texture_->content_rect = content_rect_of(part, photo, lod);
}

std::vector<DenoisedTexture::DenoisingTile*> DenoisedTexture::tiles_for(const Box& box) {
    const Rect needed = part_around(box, photo_, lod_);
    std::vector<DenoisingTile*> tiles;
    for (DenoisingTile& tile : grid_.tiles()) {
        if (contains(needed, rect_of(tile)) && contains(part_, rect_of(tile))) tiles.push_back(&tile);
    }
    return tiles;
}

std::vector<jrs::ResRef<jrs::Signal>> DenoisedTexture::request_tiles(const Box& box, TiledMultiscaleDenoiser& denoiser,
                                                                     const EffectRequest& request) {
    std::vector<jrs::ResRef<jrs::Signal>> signals;
    for (DenoisingTile* tile : tiles_for(box)) {
        if (!tile->uploaded) schedule_upload(*tile, denoiser, request);
        signals.push_back(tile->uploaded);
    }
    return signals;
}

void DenoisedTexture::cancel_tiles_outside(const std::optional<Box>& box) {
    const Rect needed = box ? part_around(*box, photo_, lod_) : Rect{};
    for (DenoisingTile& tile : grid_.tiles()) {
        if (tile.uploaded && !tile.uploaded.is_ready() && !contains(needed, rect_of(tile))) tile.uploaded.reset();
    }
}

void DenoisedTexture::forget_tiles() {
    for (DenoisingTile& tile : grid_.tiles()) tile.uploaded.reset();
}

void DenoisedTexture::fill_gaps(const Box& box, const gpu::Texture& plain) {
    if (plain.width() != texture_->width() || plain.height() != texture_->height()) return;
    for (DenoisingTile* tile : tiles_for(box)) {
        if (tile->has_pixels) continue;
        texture_->copy_from(plain, place_of(*tile));
        tile->has_pixels = true;
    }
}

void DenoisedTexture::schedule_upload(DenoisingTile& tile, TiledMultiscaleDenoiser& denoiser,
                                      const EffectRequest& request) {
    tile.uploaded = jrs::make_resource<jrs::Signal>(request.engine.jobs(), "uploaded");
    const auto job = jrs::make_job(request.engine.jobs(), "update_texture_region", request.frame->name);
    job->kind = jrs::Job::Kind::GPU;
    job->weight = upload_weight(static_cast<std::size_t>(tile.w * tile.h * gpu::bytes_per_pixel(texture_->format())),
                                *request.frame);
    job->priority_function = create_priority_indicator(request.frame, 0);
    job->set_dependencies(schedule_conversion(tile, denoiser, request));
    job->set_products(tile.uploaded);
    job->set_task([weak = weak_from_this(), position = TilePosition(tile), frame = request.frame](
                      const Texels& texels, jrs::ResRef<jrs::Signal>& uploaded) {
        if (const auto self = weak.lock(); !self || !self->upload(position, texels, uploaded)) {
            uploaded.set_failed({.context = "denoise",
                                 .message = "The view doesn't want this tile any more.",
                                 .system_error = std::make_error_code(std::errc::operation_canceled)});
            return jrs::Job::Status::CANCELLED;
        }
        ++shared_state_of(*frame).source_generation;
        uploaded.produce();
        return jrs::Job::Status::SUCCESS;
    });
    job->submit();
}

bool DenoisedTexture::upload(const TilePosition& position, const Texels& texels,
                             const jrs::ResRef<jrs::Signal>& uploaded) {
    DenoisingTile& tile = grid_.at(position.col, position.row);
    if (tile.uploaded != uploaded) return false;
    const Rect place = place_of(tile);
    texture_->update_2d(place.x, place.y, tile.w, tile.h, 0, tile.w * texels.shape()[2],
                        std::as_bytes(texels.elements()));
    tile.has_pixels = true;
    return true;
}

}  // namespace vantrel::pipeline
