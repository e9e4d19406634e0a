#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "vantrel/adjustments/ViewGeometry.h"
#include "vantrel/pipeline/detail/TileGrid.h"
#include "vantrel/pipeline/detail/effect_textures.h"
#include "vantrel/pipeline/detail/level_parts.h"

namespace vantrel::pipeline {

class TiledMultiscaleDenoiser;

/// A source texture that one view has for itself, and fills with denoised tiles where it looks. Boxes are in normalised
/// source coordinates. GPU thread only, but for the destructor.
class DenoisedTexture : public std::enable_shared_from_this<DenoisedTexture> {
public:
    /// `texture` has its storage, and is for the given part of a level of the photo; see level_parts.h.
    DenoisedTexture(std::shared_ptr<gpu::Texture> texture, const ds::ColorInfo& photo, int lod, const Rect& part);

    const gpu::Texture& texture() const { return *texture_; }
    const Rect& part() const { return part_; }

    /// Sees to it that the box gets the denoiser's tiles. Gives their signals, also of those that have arrived or
    /// failed.
    std::vector<jrs::ResRef<jrs::Signal>> request_tiles(const Box& box, TiledMultiscaleDenoiser& denoiser,
                                                        const EffectRequest& request);
    /// Calls off the tiles on their way that the box doesn't need; without a box, all.
    void cancel_tiles_outside(const std::optional<Box>& box);
    /// For another denoiser: no tile counts as requested, and none of the old ones arrives any more. Their pixels stay.
    void forget_tiles();

    /// Copies from a texture with the same part of the plain level to where the box has never had a tile.
    void fill_gaps(const Box& box, const gpu::Texture& plain);

private:
    struct DenoisingTile : TilePosition {
        explicit DenoisingTile(const TilePosition& position) : TilePosition(position) {}

        /// Empty until the tile is requested.
        jrs::ResRef<jrs::Signal> uploaded;
        /// Tells an upload from those that were called off before.
        int upload_number = 0;
        /// Plain ones, or those of any denoiser.
        bool has_pixels = false;
    };

    /// The tiles of the part that the box needs.
    std::vector<DenoisingTile*> tiles_for(const Box& box);
    /// Where a tile lies in the texture.
    Rect place_of(const TilePosition& tile) const { return {tile.x - part_.x, tile.y - part_.y, tile.w, tile.h}; }
    void schedule_upload(DenoisingTile& tile, TiledMultiscaleDenoiser& denoiser, const EffectRequest& request);

    const std::shared_ptr<gpu::Texture> texture_;
    const ds::ColorInfo photo_;
    const int lod_;
    const Rect part_;
    TileGrid<DenoisingTile> grid_;
};

}  // namespace vantrel::pipeline
