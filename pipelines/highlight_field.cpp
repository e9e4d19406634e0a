#include <Halide.h>

#include <limits>

using namespace Halide;

// The colour of burnt-out areas is guessed from their surroundings. The colour of a pixel is held as three ratios, ln
// r/g, ln g/b and ln b/r, and NaN stands for a ratio that is not known: so these pipelines need strict floating point,
// or the compiler takes for granted that there is no NaN.

namespace {

const float unknown = std::numeric_limits<float>::quiet_NaN();

/// Repeats the edge pixels of each channel beyond the image.
template <typename Image>
Func repeat_edge(const Image& image) {
    return BoundaryConditions::repeat_edge(
        image,
        {{image.dim(0).min(), image.dim(0).extent()}, {image.dim(1).min(), image.dim(1).extent()}, {Expr(), Expr()}});
}

/// Computes all channels of a pixel together, strips of rows in parallel.
template <typename Output>
void schedule_rows(Output& output, int channels, int rows, int lanes) {
    const Var x = output.args()[0], y = output.args()[1], c = output.args()[2];
    output.bound(c, 0, channels)
        .reorder(c, x, y)
        .unroll(c)
        .split(y, Var("strip"), y, rows, TailStrategy::GuardWithIf)
        .vectorize(x, lanes, TailStrategy::GuardWithIf)
        .parallel(Var("strip"));
}

template <typename Output>
void schedule_threads(Output& output, int channels, int columns, int rows) {
    const Var x = output.args()[0], y = output.args()[1], c = output.args()[2];
    output.bound(c, 0, channels)
        .reorder(c, x, y)
        .unroll(c)
        .gpu_tile(x, y, Var("xi"), Var("yi"), columns, rows, TailStrategy::GuardWithIf);
}

template <typename Image>
void require_planes(Image& image, int channels) {
    image.dim(0).set_stride(1);
    image.dim(2).set_bounds(0, channels);
}

}  // namespace

/// How alike a pixel and its neighbours are: 255 if equal, and less the more they differ. Channel 0 compares with the
/// pixel to the right, channel 1 with the one below. `norm` brings clipped values to 1 or more.
class ConnectivityMap : public Generator<ConnectivityMap> {
public:
    Input<Buffer<std::uint16_t, 3>> input{"input"};
    Input<float> norm{"norm"};
    Output<Buffer<std::uint8_t, 3>> connectivity{"connectivity"};

    void generate() {
        root(x, y, c) = sqrt(sqrt(min(norm * cast<float>(repeat_edge(input)(x, y, c)), 1.0f)));
        const auto link = [&](int dx, int dy) {
            Expr difference = 0.0f;
            for (int channel = 0; channel < 3; ++channel) {
                const Expr step = root(x + dx, y + dy, channel) - root(x, y, channel);
                difference += step * step;
            }
            return cast<std::uint8_t>(255.0f / (difference * 1000.0f + 1.0f));
        };
        connectivity(x, y, c) = mux(c, {link(1, 0), link(0, 1)});
    }

    void schedule() {
        require_planes(input, 3);
        require_planes(connectivity, 2);
        if (get_target().has_gpu_feature()) {
            // With the neighbours to the right and below, these are 16 × 16 roots: one for each work-item.
            schedule_threads(connectivity, 2, 15, 15);
            root.compute_at(connectivity, x).gpu_threads(x, y);
        } else {
            const int lanes = natural_vector_size<float>();
            schedule_rows(connectivity, 2, 16, lanes);
            root.store_at(connectivity, Var("strip")).compute_at(connectivity, y).vectorize(x, lanes);
        }
    }

private:
    Func root{"root"};
    Var x{"x"}, y{"y"}, c{"c"};
};

/// Channels 0 to 2 are the colour ratios, unknown where one of the two colours is clipped at the pixel or next to it.
/// Channel 3 says how much they can be trusted: more in bright and smooth places, and not at all next to a clipped
/// pixel. `inverse_max` brings clipped values to 1 or more.
class HighlightRatioExtractor : public Generator<HighlightRatioExtractor> {
public:
    Input<Buffer<std::uint16_t, 3>> input{"input"};
    Input<float> inverse_max{"inverse_max"};
    Input<float> lum_r{"lum_r"};
    Input<float> lum_g{"lum_g"};
    Input<float> lum_b{"lum_b"};
    Output<Buffer<float, 3>> ratio_map{"ratio_map"};

    void generate() {
        edge(x, y, c) = repeat_edge(input)(x, y, c);
        const auto sum_of_5 = [](const auto& at) { return at(-2) + at(-1) + at(0) + at(1) + at(2); };
        const auto max_of_3 = [](const auto& at) { return max(max(at(-1), at(0)), at(1)); };
        const auto sample = [&](const Expr& column) { return cast<float>(edge(column, y, c)); };
        row_max(x, y, c) = max_of_3([&](int i) { return edge(x + i, y, c); });
        row_sum(x, y, c) = sum_of_5([&](int i) { return sample(x + i); });
        row_squares(x, y, c) = sum_of_5([&](int i) { return sample(x + i) * sample(x + i); });

        Expr color[3], nearby_max[3], variance = 0.0f;
        for (int i = 0; i < 3; ++i) {
            color[i] = cast<float>(input(x, y, i)) * inverse_max;
            nearby_max[i] = cast<float>(max_of_3([&](int row) { return row_max(x, y + row, i); })) * inverse_max;
            const Expr mean = sum_of_5([&](int row) { return row_sum(x, y + row, i); }) * inverse_max * 0.04f;
            const Expr mean_square =
                sum_of_5([&](int row) { return row_squares(x, y + row, i); }) * (inverse_max * inverse_max) * 0.04f;
            variance = max(variance, mean_square - mean * mean);
        }
        const Expr brightness =
            max(max(color[0], color[1]), color[2]) + lum_r * color[0] + lum_g * color[1] + lum_b * color[2];
        const Expr above_threshold = max(brightness, 0.3f) - 0.3f;
        const Expr weight = 100.0f * above_threshold * above_threshold * above_threshold / (160.0f * variance + 1.0f);

        const auto ratio = [&](int first, int second) {
            const auto logarithm = [&](int i) { return fast_log(color[i] + 1e-6f); };
            return select(max(nearby_max[first], nearby_max[second]) < 1.0f, logarithm(first) - logarithm(second),
                          unknown);
        };
        const Expr is_clipped = max(max(nearby_max[0], nearby_max[1]), nearby_max[2]) >= 1.0f;
        ratio_map(x, y, c) = mux(c, {ratio(0, 1), ratio(1, 2), ratio(2, 0), select(is_clipped, 0.0f, weight)});
    }

    void schedule() {
        for (const Expr& luminance_weight : {Expr(lum_r), Expr(lum_g), Expr(lum_b)}) {
            add_requirement(luminance_weight > 0.0f, "A luminance weight is not above 0.");
        }
        require_planes(input, 3);
        require_planes(ratio_map, 4);
        if (get_target().has_gpu_feature()) {
            schedule_threads(ratio_map, 4, 16, 8);
            edge.compute_at(ratio_map, x).gpu_threads(x, y);
        } else {
            const int lanes = natural_vector_size<float>();
            schedule_rows(ratio_map, 4, 32, lanes);
            for (Func row : {row_max, row_sum, row_squares}) {
                row.store_at(ratio_map, Var("strip")).compute_at(ratio_map, y).vectorize(x, lanes);
            }
        }
    }

private:
    Func edge{"edge"}, row_max{"row_max"}, row_sum{"row_sum"}, row_squares{"row_squares"};
    Var x{"x"}, y{"y"}, c{"c"};
};

/// Halves width and height. A pixel is unknown if one of the four that it stands for is.
class FieldMipmapper : public Generator<FieldMipmapper> {
public:
    Input<Buffer<float, 3>> input{"input"};
    Output<Buffer<float, 3>> output{"output"};

    void generate() {
        output(x, y, c) = (input(2 * x, 2 * y, c) + input(2 * x + 1, 2 * y, c) + input(2 * x, 2 * y + 1, c) +
                           input(2 * x + 1, 2 * y + 1, c)) *
                          0.25f;
    }

    void schedule() {
        input.dim(0).set_stride(1);
        output.dim(0).set_stride(1);
        output.dim(2).set_bounds(0, input.dim(2).extent());
        if (get_target().has_gpu_feature()) {
            output.reorder(c, x, y).gpu_tile(x, y, xi, yi, 16, 16, TailStrategy::GuardWithIf);
        } else {
            output.split(y, strip, y, 16, TailStrategy::GuardWithIf)
                .reorder(x, y, c, strip)
                .vectorize(x, natural_vector_size<float>(), TailStrategy::GuardWithIf)
                .parallel(strip);
        }
    }

private:
    Var x{"x"}, y{"y"}, c{"c"}, strip{"strip"}, xi{"xi"}, yi{"yi"};
};

/// Halves width and height. With links from 0 to 1, the new link is the root of the product of the four that it stands
/// for: one missing link cuts it.
class ConnectivityMipmapper : public Generator<ConnectivityMipmapper> {
public:
    Input<Buffer<std::uint8_t, 3>> input{"input"};
    Output<Buffer<std::uint8_t, 3>> output{"output"};

    void generate() {
        const auto link = [&](int dx, int dy) { return cast<float>(input(2 * x + dx, 2 * y + dy, c)); };
        output(x, y, c) =
            cast<std::uint8_t>(min(sqrt(link(0, 0) * link(1, 0) * link(0, 1) * link(1, 1)) * (1.0f / 255.0f), 255.0f));
    }

    void schedule() {
        require_planes(input, 2);
        require_planes(output, 2);
        if (get_target().has_gpu_feature()) {
            schedule_threads(output, 2, 16, 16);
        } else {
            schedule_rows(output, 2, 16, natural_vector_size<float>());
        }
    }

private:
    Var x{"x"}, y{"y"}, c{"c"};
};

/// One step of relaxation: each pixel becomes the weighted mean of itself, of what is known about it and of its four
/// neighbours, as far as they have a value. Neighbours count by their links, and not at all if a link is below
/// `conn_threshold`. Without `use_input` there is only what is known. Channel 3 grows towards 1 with the sum of weights
/// that support a pixel.
class FieldGaussSeidel : public Generator<FieldGaussSeidel> {
public:
    Input<bool> use_input{"use_input"};
    Input<Buffer<float, 3>> input{"input"};
    Input<Buffer<float, 3>> knowns{"knowns"};
    Input<float> knowns_lambda{"knowns_lambda"};
    Input<Buffer<std::uint8_t, 3>> connectivity{"connectivity"};
    Input<std::uint8_t> conn_threshold{"conn_threshold"};
    Output<Buffer<float, 3>> output{"output"};

    void generate() {
        const Func previous = repeat_edge(input);
        const Func links = repeat_edge(connectivity);
        const auto link = [&](const Expr& column, const Expr& row, int direction) {
            const Expr strength = links(column, row, direction);
            return cast<float>(select(strength >= conn_threshold, strength, cast<std::uint8_t>(0))) * (1.0f / 255.0f);
        };
        const struct {
            Expr x, y, weight;
        } neighbours[] = {{x + 1, y, link(x, y, 0)},
                          {x - 1, y, link(x - 1, y, 0)},
                          {x, y + 1, link(x, y, 1)},
                          {x, y - 1, link(x, y - 1, 1)}};

        const Expr trust = knowns(x, y, 3) * knowns_lambda;
        const auto ratio = [&](int channel) {
            Expr sum = 0.0f, weights = 0.0f;
            const auto add = [&](const Expr& value, const Expr& weight, const Expr& has_value) {
                sum += select(has_value, value * weight, 0.0f);
                weights += select(has_value, weight, 0.0f);
            };
            const Expr own = previous(x, y, channel), known = knowns(x, y, channel);
            add(own, 1.0f, use_input && !is_nan(own));
            add(known, trust, !is_nan(known));
            for (const auto& neighbour : neighbours) {
                const Expr value = previous(neighbour.x, neighbour.y, channel);
                add(value, neighbour.weight, use_input && !is_nan(value));
            }
            return select(weights > 0.0f, sum / weights, unknown);
        };

        Expr support = previous(x, y, 3);
        for (const auto& neighbour : neighbours) support += previous(neighbour.x, neighbour.y, 3) * neighbour.weight;
        support = select(use_input, support, 0.0f) + select(is_nan(trust), 0.0f, trust);
        output(x, y, c) = mux(c, {ratio(0), ratio(1), ratio(2), support / (support + 1.0f)});
    }

    void schedule() {
        require_planes(input, 4);
        require_planes(output, 4);
        knowns.dim(0).set_stride(1);
        connectivity.dim(0).set_stride(1);
        if (get_target().has_gpu_feature()) {
            schedule_threads(output, 4, 16, 16);
        } else {
            schedule_rows(output, 4, 8, natural_vector_size<float>());
            output.specialize(use_input);
        }
    }

private:
    Var x{"x"}, y{"y"}, c{"c"};
};

/// Doubles width and height by repeating pixels. An odd last column or row repeats the one before.
class FieldUpsampler : public Generator<FieldUpsampler> {
public:
    Input<Buffer<float, 3>> input{"input"};
    Output<Buffer<float, 3>> output{"output"};

    void generate() { output(x, y, c) = input(min(x / 2, input.dim(0).max()), min(y / 2, input.dim(1).max()), c); }

    void schedule() {
        require_planes(input, 4);
        require_planes(output, 4);
        if (get_target().has_gpu_feature()) {
            schedule_threads(output, 4, 16, 16);
        } else {
            schedule_rows(output, 4, 16, natural_vector_size<float>());
        }
    }

private:
    Var x{"x"}, y{"y"}, c{"c"};
};

HALIDE_REGISTER_GENERATOR(ConnectivityMap, connectivity_map)
HALIDE_REGISTER_GENERATOR(HighlightRatioExtractor, highlight_ratio_extractor)
HALIDE_REGISTER_GENERATOR(FieldMipmapper, field_mipmapper)
HALIDE_REGISTER_GENERATOR(ConnectivityMipmapper, connectivity_mipmapper)
HALIDE_REGISTER_GENERATOR(FieldGaussSeidel, field_gauss_seidel)
HALIDE_REGISTER_GENERATOR(FieldUpsampler, field_upsampler)
