#include <Halide.h>

using namespace Halide;

/// Packs red, green and blue into one 32-bit word for each pixel: luma Y = (r + 2g + b) / 4 in the high bits, then
/// Cg = g/2 - (r + b)/4 and Co = r - b, both divided by 2Y. To decode: g = Y + Cg, r = Y - Cg + Co/2, b = Y - Cg -
/// Co/2. Grey gives the chroma codes just below the middle, 127 of 8 bits and 511 of 10.
class PackLumaChroma : public Generator<PackLumaChroma> {
public:
    GeneratorParam<int> chroma_bits{"chroma_bits", 8, 8, 10};
    Input<Buffer<std::uint16_t, 3>> input{"input"};
    Output<Buffer<std::uint32_t, 2>> output{"output"};

    void generate() {
        const int luma_bits = 32 - 2 * chroma_bits;
        // A little below the largest code, so that rounding never leaves the code's bits.
        const float luma_scale = luma_bits == 16 ? 65535.0f : 4094.999023f;
        const float chroma_scale = chroma_bits == 8 ? 254.998993f : 1022.999023f;
        const float chroma_middle = chroma_bits == 8 ? 127.999504f : 511.999512f;
        const float smallest_luma = std::ldexp(1.0f, -luma_bits);

        const auto channel = [&](int index) { return cast<float>(input(x, y, index)) * (1.0f / 65535.0f); };
        const Expr red = channel(0), green = channel(1), blue = channel(2);
        const Expr red_blue = (red + blue) * 0.25f;
        const Expr luma = red_blue + green * 0.5f;
        const Expr half_per_luma = 0.5f / max(luma, smallest_luma);
        const auto code = [](const Expr& value) { return cast<std::uint32_t>(cast<int>(value)); };
        const Expr cg = code((green * 0.5f - red_blue) * chroma_scale * half_per_luma + chroma_middle);
        // Co / 2Y spans four times the range of Cg / 2Y.
        const Expr co = code((red - blue) * (chroma_scale / 4) * half_per_luma + chroma_middle);
        output(x, y) = (code(luma * luma_scale + 0.5f) << (2 * chroma_bits)) | (cg << int(chroma_bits)) | co;
    }

    void schedule() {
        input.dim(0).set_stride(1).dim(2).set_bounds(0, 3);
        output.dim(0).set_stride(1);
        if (get_target().has_gpu_feature()) {
            output.gpu_tile(x, y, xi, yi, 16, 16, TailStrategy::GuardWithIf);
        } else {
            output.split(y, strip, y, 32, TailStrategy::GuardWithIf)
                .vectorize(x, 8, TailStrategy::GuardWithIf)
                .parallel(strip);
        }
    }

private:
    Var x{"x"}, y{"y"}, strip{"strip"}, xi{"xi"}, yi{"yi"};
};

HALIDE_REGISTER_GENERATOR(PackLumaChroma, pack_luma_chroma)
