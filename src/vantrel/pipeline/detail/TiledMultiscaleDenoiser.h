#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "vantrel/Engine.h"
#include "vantrel/pipeline/detail/TileGrid.h"

namespace vantrel::pipeline {

/// Denoises one photo with one amplitude, only where somebody asks for it. Its levels of detail are cut into tiles of
/// one size, so that four tiles lie over one of the next level, their guide. Each is computed with a margin that covers
/// all that the four read: a tile needs one tile of each coarser level, and never a neighbour.
///
/// Tiles are resources like levels of detail: shared while somebody holds them, called off and freed with the last
/// holder. Their jobs know nothing of this object. GPU thread only, but for the destructor.
class TiledMultiscaleDenoiser {
public:
    using FilterBanks = DenoisingFilterBanks::value_type;

    static constexpr int tile_size = 256;

    /// The view gives the jobs their urgency. Holds the plain levels of its photo, which has the given size; the token
    /// is for decoding them.
    TiledMultiscaleDenoiser(Engine& engine, const std::shared_ptr<EngineFrame>& view, FilterBanks filter_banks,
                            float noise_amplitude, int width, int height,
                            const std::shared_ptr<jrs::SemaphoreToken>& token);
    ~TiledMultiscaleDenoiser();

    /// Those that are denoised, from level 0 on.
    int num_levels() const { return static_cast<int>(levels_.size()); }
    const LODRef& plain_lod(int lod) const { return plain_lods_[static_cast<std::size_t>(lod)]; }

    /// The tile with its margin, as far as the level goes, ready to be looked at: with shadows as dark as they were,
    /// see black_clipping.h, and without pink rims around burnt-out areas.
    LODRef denoised_tile(int lod, int col, int row);
    /// A whole level, put together from its tiles.
    LODRef denoised_lod(int lod);

private:
    struct ImageTileData : TilePosition {
        explicit ImageTileData(const TilePosition& position) : TilePosition(position) {
            filtered.setup("tile_filtered");
        }

        jrs::WeakResRef<std::unique_ptr<EngineDataFrameLOD>> filtered;
    };

    std::shared_ptr<jrs::Job> make_job(const char* name, std::string info = {}) const;
    void schedule_unclipping_table(const EngineFrame& view);
    /// As the filters give it, and expect it as a guide.
    LODRef filtered_tile(int lod, int col, int row);
    LODRef guide_of(const TilePosition& tile);
    const LODRef& shown_lod(int lod);

    Engine& engine_;
    const std::shared_ptr<EngineDataFrame> photo_;
    const std::function<int()> priority_function_;
    const FilterBanks filter_banks_;
    const float noise_amplitude_;
    std::vector<TileGrid<ImageTileData>> levels_;
    /// Plain means, one more than there are denoised levels: the guide of the coarsest.
    std::vector<LODRef> plain_lods_;
    /// The same levels as they are shown without denoising, as far as anybody has asked.
    std::vector<LODRef> shown_lods_;
    /// Held for the next amplitude.
    jrs::ResRef<float> clipped_noise_;
    jrs::ResRef<std::vector<std::uint16_t>> unclipping_table_;
};

}  // namespace vantrel::pipeline
