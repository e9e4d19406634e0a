#include <Halide.h>

using namespace Halide;

/// Planar red, green and blue become texels of an RGBA16 texture. Alpha is 0.
class InterleaveRgba : public Generator<InterleaveRgba> {
public:
    Input<Buffer<std::uint16_t, 3>> input{"input"};
    Output<Buffer<std::uint16_t, 3>> output{"output"};

    void generate() {
        output(x, y, c) = mux(c, {input(x, y, 0), input(x, y, 1), input(x, y, 2), cast<std::uint16_t>(0)});
    }

    void schedule() {
        input.dim(0).set_stride(1).dim(2).set_bounds(0, 3);
        output.dim(0).set_stride(4).dim(2).set_stride(1).set_bounds(0, 4);
        output.reorder(c, x, y).unroll(c);
        if (get_target().has_gpu_feature()) {
            output.gpu_tile(x, y, xi, yi, 16, 16, TailStrategy::GuardWithIf);
        } else {
            output.split(y, strip, y, 16, TailStrategy::GuardWithIf)
                .vectorize(x, 16, TailStrategy::GuardWithIf)
                .parallel(strip);
        }
    }

private:
    Var x{"x"}, y{"y"}, c{"c"}, strip{"strip"}, xi{"xi"}, yi{"yi"};
};

HALIDE_REGISTER_GENERATOR(InterleaveRgba, interleave_rgba)
