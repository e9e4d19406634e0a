#include "neural/Network.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <fstream>
#include <random>

#include "neural/read_graph_model.h"
#include "neural/read_tflite.h"
#include "tests/TemporaryFolder.h"
#include "vantrel/common/read_file.h"
#include "vantrel/common/resource_path.h"

namespace neural {
namespace {

namespace fs = std::filesystem;
using enum Layer::Operation;
using testing::FloatNear;
using testing::Pointwise;

std::vector<float> random_values(int count) {
    static std::mt19937 random(1);
    std::vector<float> values(static_cast<std::size_t>(count));
    std::ranges::generate(values, [] { return std::uniform_real_distribution(-1.0F, 1.0F)(random); });
    return values;
}

Tensor tensor(int height, int width, int channels, std::vector<float> values) {
    Tensor made(height, width, channels);
    made.values = std::move(values);
    return made;
}

/// The definition of both kinds of convolution.
std::vector<float> convolve_plainly(const Layer& layer, const Tensor& input) {
    const auto size = [&](int n) { return (n + layer.stride - 1) / layer.stride; };
    const auto padding = [&](int n) { return std::max(0, (size(n) - 1) * layer.stride + layer.kernel - n) / 2; };
    const int depth = layer.operation == depthwise ? 1 : input.channels;
    std::vector<float> values;
    for (int cell = 0; cell < size(input.height) * size(input.width); ++cell) {
        for (int c = 0; c < layer.channels; ++c) {
            float sum = layer.bias.data()[c];
            for (int k = 0; k < layer.kernel * layer.kernel * depth; ++k) {
                const int y =
                    cell / size(input.width) * layer.stride + k / depth / layer.kernel - padding(input.height);
                const int x = cell % size(input.width) * layer.stride + k / depth % layer.kernel - padding(input.width);
                if (y < 0 || x < 0 || y >= input.height || x >= input.width) continue;
                sum += layer.weights.data()[k * layer.channels + c] *
                       input.at(y, x)[layer.operation == depthwise ? c : k % depth];
            }
            values.push_back(std::clamp(sum, layer.low, layer.high));
        }
    }
    return values;
}

TEST(Network, convolves_as_defined_with_each_kind_of_vector) {
    const struct {
        const char* name;
        Layer::Operation operation;
        int height, width, inputs, channels, kernel, stride;
    } cases[] = {{"one cell", convolution, 1, 1, 3, 1, 3, 2},
                 {"pointwise, odd channels", convolution, 5, 7, 9, 37, 1, 1},
                 {"pointwise with a stride", convolution, 5, 6, 4, 16, 1, 2},
                 {"padded on one side or both", convolution, 8, 7, 3, 32, 3, 2},
                 {"depthwise", depthwise, 4, 5, 19, 19, 3, 1},
                 {"depthwise with a stride", depthwise, 7, 6, 8, 8, 3, 2}};
    for (const auto& c : cases) {
        const Layer layer{
            .operation = c.operation,
            .channels = c.channels,
            .kernel = c.kernel,
            .stride = c.stride,
            .weights = random_values(c.kernel * c.kernel * c.channels * (c.operation == depthwise ? 1 : c.inputs)),
            .bias = random_values(c.channels),
            .low = -1,
            .high = 1.5F};
        const Tensor input = tensor(c.height, c.width, c.inputs, random_values(c.height * c.width * c.inputs));
        for (const std::int32_t simd_flags : {0, vantrel::cpu_simd_flags()}) {
            const auto outputs = Network::create(c.inputs, {layer}, {1})->run(input, simd_flags);
            EXPECT_THAT(outputs->front().values, Pointwise(FloatNear(1e-5F), convolve_plainly(layer, input))) << c.name;
        }
    }
}

TEST(Network, gives_what_was_worked_out_by_hand) {
    const Layer doubled{.operation = convolution, .channels = 1, .weights = {2}};
    const struct {
        const char* name;
        std::vector<Layer> layers;
        std::vector<float> expected;
    } cases[] = {
        {"pool", {{.operation = max_pool}}, {4, -8}},
        {"appended channels", {{.operation = append_channels, .channels = 2}}, {0, 0, 4, 0, -8, 0}},
        {"doubled size", {{.operation = double_size}}, {0, 1, 3, 1, -5, -8, 0, 1, 3, 1, -5, -8}},
        {"steps that merge",
         {doubled, {.input = 1, .weights = {-1}, .bias = {1}}, {.input = 2, .low = 0, .high = 6}},
         {1, 0, 6}},
        {"a bias after a ReLU", {doubled, {.input = 1, .low = 0}, {.input = 2, .bias = {-1}}}, {-1, 7, -1}},
        {"a bias after a sum", {{.operation = add}, {.input = 1, .bias = {1}}}, {1, 9, -15}},
        {"a value that is read twice",
         {doubled, {.input = 1, .low = 0}, {.operation = add, .input = 1, .other_input = 2}},
         {0, 16, -16}},
    };
    for (const auto& c : cases) {
        const auto network = Network::create(1, c.layers, {static_cast<int>(c.layers.size())});
        EXPECT_EQ(network->run(tensor(1, 3, 1, {0, 4, -8}))->front().values, c.expected) << c.name;
    }
}

TEST(Network, refuses_layers_that_do_not_fit) {
    const struct {
        std::vector<Layer> layers;
        const char* reason;
    } cases[] = {
        {{{.input = 1}}, "a value is read before it is made"},
        {{{.operation = depthwise, .kernel = 3, .weights = {1, 2}}}, "2 weights and 2 biases instead of 18 and 2"},
        {{{.operation = depthwise, .stride = 0}}, "a window of 1 cells moves by 0"},
        {{{.operation = append_channels, .channels = 1}}, "a layer of 1 channels doesn't suit its input"},
        {{{.bias = {0, std::numeric_limits<float>::quiet_NaN()}}}, "a weight is not a number"},
    };
    for (const auto& c : cases) EXPECT_EQ(Network::create(2, c.layers, {1}).error().reason, c.reason);

    const auto uneven = Network::create(1, {{.operation = max_pool}, {.operation = add, .other_input = 1}}, {2});
    EXPECT_EQ(uneven->run(Tensor(2, 2, 1)).error().reason, "1 × 1 cells are added to 2 × 2");

    const auto huge = Network::create(
        1, {{.operation = double_size}, {.operation = append_channels, .input = 1, .channels = 4096}}, {2});
    EXPECT_EQ(huge->run(Tensor(65, 65, 1)).error().reason, "130 × 130 cells are too many for a layer");
}

TEST(ReadTflite, survives_damage_anywhere_in_the_structure) {
    const auto whole = vantrel::read_file(
        vantrel::resource_path("res/quillfaren/networks/faces/face_detection_full_range.tflite"), 2 << 20);
    ASSERT_TRUE(whole);
    const auto read = [](const std::string& bytes) { return read_tflite(std::as_bytes(std::span(bytes))); };
    EXPECT_EQ(read(*whole)->output_channels(), (std::vector{16, 1}));
    EXPECT_EQ(read("").error().reason, "this is no TensorFlow Lite file");
    EXPECT_EQ(read(whole->substr(0, whole->size() / 2)).error().reason, "the file's structure is broken");

    std::mt19937 random(1);
    int refused = 0;
    for (int i = 0; i < 100; ++i) {
        // Most of the file's structure lies at its end, behind the weights.
        std::string bytes = *whole;
        for (int n = 0; n < 4; ++n) bytes[bytes.size() - 1 - random() % 70'000] = static_cast<char>(random());
        const auto network = read(bytes);
        refused += !network || !network->run(Tensor(32, 32, 3));
    }
    EXPECT_GT(refused, 10);
}

TEST(ReadGraphModel, reads_the_wanted_nodes_and_refuses_broken_ones) {
    const TemporaryFolder folder;
    constexpr float weights[] = {1, 2, 3, 3, 0.5F, 4, 3.75F};
    std::ofstream(folder / "shard").write(reinterpret_cast<const char*>(weights), sizeof weights);
    std::ofstream(folder / "model.json") << R"({"weightsManifest": [{"paths": ["shard"], "weights": [
        {"name": "filter", "shape": [1, 1, 3, 1]}, {"name": "scale", "shape": [1]}, {"name": "offset", "shape": []},
        {"name": "mean", "shape": [1]}, {"name": "variance", "shape": [1]}]}],
      "modelTopology": {"node": [
        {"name": "sum", "op": "Add", "input": ["offset", "norm"]},
        {"name": "norm", "op": "FusedBatchNorm", "input": ["conv", "scale", "offset", "mean", "variance"],
         "attr": {"epsilon": {"f": 0.25}}},
        {"name": "conv", "op": "Conv2D", "input": ["in", "filter"], "attr": {"strides": {"list": {"i": ["1", "2"]}}}},
        {"name": "circle", "op": "Relu6", "input": ["circle"]},
        {"name": "odd", "op": "Tanh", "input": ["in"]},
        {"name": "bare", "op": "Conv2D", "input": ["in", "filter"]}]}})";
    const auto read = [&](const char* output) {
        return read_graph_model(folder / "model.json", {"in", {output}, {"mean"}});
    };

    const auto model = read("sum");
    ASSERT_TRUE(model);
    // (6 - 4) / √(3.75 + 0.25) × 3 + 0.5 + 0.5
    EXPECT_EQ(model->network.run(Tensor(2, 2, 3, 1))->front().values, std::vector{4.0F});
    EXPECT_EQ(model->constants.front(), std::vector{4.0F});
    EXPECT_EQ(read("circle").error().reason, "the graph runs in a circle");
    EXPECT_EQ(read("odd").error().reason, "the operator Tanh is unknown");
    EXPECT_EQ(read("other").error().reason, "a node is missing");
    EXPECT_THAT(read("bare").error().reason, testing::HasSubstr("'attr' not found"));
    fs::resize_file(folder / "shard", 24);
    EXPECT_EQ(read("sum").error().reason, "the files of weights have the wrong size");
}

}  // namespace
}  // namespace neural
