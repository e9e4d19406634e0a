#include <Halide.h>

#include "mosaic_arguments.h"

using namespace Halide;

/// Turns the mosaic of an X-Trans sensor into planar red, green and blue: each pixel keeps the colour it has, the
/// others are the mean of the samples of that colour around it.
///
/// The filters repeat in blocks of 3 × 3 sites:
///
///     G B R | G R B      Blocks side by side and one above the other have red and blue exchanged.
///     R G G | B G G
///     B G G | R G G
class DemosaicXTransNaive : public Generator<DemosaicXTransNaive> {
public:
    /// Coordinate (0, 0) is that of the output; the image may reach beyond the output on all sides.
    Input<Buffer<std::uint16_t>> cfa_image{"cfa_image", 2};
    /// The black levels are those of red, green and blue; the fourth is not used.
    MosaicArguments sensor;
    Output<Buffer<std::uint16_t>> rgb{"rgb", 3};

    void generate() {
        const auto at = [&](int dx, int dy) {
            return cast<float>(cfa_image(clamp(likely(x + dx), 0, cfa_image.dim(0).max()),
                                         clamp(likely(y + dy), 0, cfa_image.dim(1).max())));
        };
        const Expr from_x = x - sensor.offset_x;
        const Expr from_y = y - sensor.offset_y;
        const Expr site = from_y % 3 * 3 + from_x % 3;
        const Expr exchanged = (from_x / 3 + from_y / 3) % 2 != 0;

        // "First" is red where the pattern begins, "second" is blue.
        std::vector<Expr> first, second, green;
        for (int site_y = 0; site_y < 3; ++site_y) {
            for (int site_x = 0; site_x < 3; ++site_x) {
                for (const auto& [wanted, values] : {std::pair{FIRST, &first}, {SECOND, &second}, {GREEN, &green}}) {
                    std::vector<Expr> samples;
                    for (int dy = -1; dy <= 1; ++dy) {
                        for (int dx = -1; dx <= 1; ++dx) {
                            const bool next_to = wanted != GREEN || dx == 0 || dy == 0;
                            if (next_to && color_at(site_x + dx, site_y + dy) == wanted) samples.push_back(at(dx, dy));
                        }
                    }
                    if (color_at(site_x, site_y) == wanted) samples = {at(0, 0)};
                    values->push_back(mean(samples));
                }
            }
        }
        const Expr first_value = mux(site, first);
        const Expr second_value = mux(site, second);
        const auto finish = [&](const Expr& value, const Expr& black) {
            const Expr scaled = strict_float((value - cast<float>(black)) * sensor.normalize);
            return cast<std::uint16_t>(max(min(scaled, 65535.0f), 0.0f));
        };
        rgb(x, y, c) = mux(c, {finish(select(exchanged, second_value, first_value), sensor.black_levels_0),
                               finish(mux(site, green), sensor.black_levels_1),
                               finish(select(exchanged, first_value, second_value), sensor.black_levels_2)});
    }

    void schedule() {
        cfa_image.dim(0).set_stride(1);
        rgb.dim(0).set_min(0).set_stride(1).dim(1).set_min(0).dim(2).set_bounds(0, 3);
        rgb.reorder(c, x, y).unroll(c);
        if (get_target().has_gpu_feature()) {
            rgb.gpu_tile(x, y, xi, yi, 16, 16, TailStrategy::GuardWithIf);
        } else {
            rgb.split(y, strip, y, 48, TailStrategy::GuardWithIf)
                .vectorize(x, natural_vector_size<float>(), TailStrategy::GuardWithIf)
                .parallel(strip);
        }
    }

private:
    enum Color { GREEN, FIRST, SECOND };

    static Color color_at(int site_x, int site_y) {
        static constexpr Color block[3][3] = {{GREEN, SECOND, FIRST}, {FIRST, GREEN, GREEN}, {SECOND, GREEN, GREEN}};
        const Color color = block[(site_y + 3) % 3][(site_x + 3) % 3];
        const bool in_exchanged_block = ((site_x + 3) / 3 + (site_y + 3) / 3) % 2 != 0;
        if (color == GREEN || !in_exchanged_block) return color;
        return color == FIRST ? SECOND : FIRST;
    }

    static Expr mean(const std::vector<Expr>& samples) {
        Expr sum = samples[0];
        for (std::size_t i = 1; i < samples.size(); ++i) sum += samples[i];
        return samples.size() == 1 ? sum : strict_float(sum * (1.0f / static_cast<float>(samples.size())));
    }

    Var x{"x"}, y{"y"}, c{"c"}, strip{"strip"}, xi{"xi"}, yi{"yi"};
};

HALIDE_REGISTER_GENERATOR(DemosaicXTransNaive, demosaic_xtrans_naive)
