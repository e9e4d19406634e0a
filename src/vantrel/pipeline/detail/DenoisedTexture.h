#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "vantrel/adjustments/ViewGeometry.h"
#include "vantrel/pipeline/detail/TileGrid.h"
#include "vantrel/pipeline/detail/effect_textures.h"

namespace vantrel::pipeline {

class TiledMultiscaleDenoiser;

/// A source texture that one view has for itself, and fills with denoised tiles where it looks. Boxes are in normalised
/// source coordinates. GPU thread only, but for the destructor.
class DenoisedTexture : public std::enable_shared_from_this<DenoisedTexture> {
public:
    /// `texture` has its storage, and is the given level of a photo of the given size.
    DenoisedTexture(std::shared_ptr<gpu::Texture> texture, int lod, int photo_width, int photo_height);

    const gpu::Texture& texture() const { return *texture_; }

    /// Sees to it that the box gets the denoiser's tiles. Gives their signals, also of those that have arrived or
    /// failed.
    std::vector<jrs::ResRef<jrs::Signal>> request_tiles(const Box& box, TiledMultiscaleDenoiser& denoiser,
                                                        const EffectRequest& request);
    /// Calls off the tiles on their way that the box doesn't need; without a box, all.
    void cancel_tiles_outside(const std::optional<Box>& box);
    /// For another denoiser: no tile counts as requested, and none of the old ones arrives any more. Their pixels stay.
    void forget_tiles();

    /// Copies the plain level to those parts of the box that have never had a tile.
    void fill_gaps(const Box& box, const gpu::Texture& plain);

private:
    struct DenoisingTile : TilePosition {
        explicit DenoisingTile(const TilePosition& position) : TilePosition(position) {}

        /// Empty until the tile is requested.
        jrs::ResRef<jrs::Signal> uploaded;
        /// Plain ones, or those of any denoiser.
        bool has_pixels = false;
    };

    bool is_needed(const TilePosition& tile, const Box& box) const;
    void schedule_upload(DenoisingTile& tile, TiledMultiscaleDenoiser& denoiser, const EffectRequest& request);
    /// False when the tile has been called off.
    bool upload(const TilePosition& position, const Texels& texels, const jrs::ResRef<jrs::Signal>& uploaded);

    const std::shared_ptr<gpu::Texture> texture_;
    const int photo_width_;
    const int photo_height_;
    TileGrid<DenoisingTile> grid_;
};

}  // namespace vantrel::pipeline
