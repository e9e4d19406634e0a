#include <Halide.h>

using namespace Halide;

/// Copies an image between the layout of files, where the values of a pixel lie side by side, and the engine's, where
/// each channel is a plane of its own.
class CopyInterleaved : public Generator<CopyInterleaved> {
public:
    GeneratorParam<bool> to_interleaved{"to_interleaved", false};

    Input<Buffer<std::uint16_t>> input{"input", 3};
    Output<Buffer<std::uint16_t>> output{"output", 3};

    void generate() { output(x, y, c) = input(x, y, c); }

    void schedule() {
        if (to_interleaved) {
            set_interleaved(output);
            input.dim(0).set_stride(1);
        } else {
            set_interleaved(input);
            output.dim(0).set_stride(1);
        }
        if (get_target().has_gpu_feature()) {
            output.gpu_tile(x, y, xi, yi, 32, 8, TailStrategy::GuardWithIf);
            return;
        }
        output.reorder(c, x, y);
        // With the number of channels known, whole vectors are loaded or stored and sorted in registers.
        for (const int channels : {3, 4}) {
            Stage with_known_channels =
                to_interleaved
                    ? output.specialize(output.dim(2).extent() == channels && output.dim(0).stride() == channels)
                    : output.specialize(input.dim(0).stride() == channels && output.dim(2).extent() == 3);
            with_known_channels.unroll(c);
            vectorize_rows(with_known_channels);
        }
        vectorize_rows(output);
    }

private:
    template <typename Image>
    static void set_interleaved(Image& image) {
        image.dim(0).set_stride(image.dim(2).extent());
        image.dim(2).set_stride(1);
    }

    template <typename Schedulable>
    void vectorize_rows(Schedulable& stage) {
        stage.split(y, strip, y, 16, TailStrategy::GuardWithIf)
            .vectorize(x, natural_vector_size<std::uint16_t>(), TailStrategy::GuardWithIf)
            .parallel(strip);
    }

    Var x{"x"}, y{"y"}, c{"c"}, strip{"strip"}, xi{"xi"}, yi{"yi"};
};

HALIDE_REGISTER_GENERATOR(CopyInterleaved, copy_interleaved)
