#pragma once

#include <Halide.h>

/// How the denoiser's pipelines walk over their output on the processor.
namespace blade_tiles {

inline constexpr int max_width = 128, max_height = 32;

/// Cuts `output` into parallel strips of tiles. All tiles have the same size, which follows from the output's. Smaller
/// tiles at the edges would need code of their own: Halide would compile all stages several times, and the loops for
/// the edges would be slow.
inline void split(Halide::Func output, const Halide::Var& x, const Halide::Var& y, const Halide::Var& tile,
                  const Halide::Var& strip) {
    const auto even_share = [&](int dimension, int most) {
        const Halide::Expr extent = max(output.output_buffer().dim(dimension).extent(), 1);
        const Halide::Expr count = (extent + most - 1) / most;
        return clamp((extent + count - 1) / count, 1, most);
    };
    output
        .tile(x, y, tile, strip, x, y, even_share(0, max_width), even_share(1, max_height),
              Halide::TailStrategy::ShiftInwards)
        .parallel(strip);
}

}  // namespace blade_tiles
