#include "vantrel/common/compute_api.h"

#include <HalideRuntime.h>
#include <gtest/gtest.h>

#include <array>

namespace vantrel {
namespace {

TEST(ComputeApi, understands_names_in_any_case) {
    const struct {
        const char* text;
        ComputeAPI api;
    } cases[] = {
        {"", ComputeAPI::None},       {"cpu", ComputeAPI::None},       {"NONE", ComputeAPI::None},
        {"Auto", ComputeAPI::Auto},   {"cuda", ComputeAPI::CUDA},      {"OpenCL", ComputeAPI::OpenCL},
        {"cl", ComputeAPI::OpenCL},   {"VK", ComputeAPI::Vulkan},      {"mtl", ComputeAPI::Metal},
        {"D3D12", ComputeAPI::D3D12}, {"Direct3D", ComputeAPI::D3D12}, {"openc", ComputeAPI::Auto},
    };
    for (const auto& c : cases) EXPECT_EQ(parse_compute_api(c.text), c.api) << c.text;
}

TEST(ComputeApi, only_the_selected_one_may_run_pipelines) {
    const auto can_use = [](int feature) {
        std::array<std::uint64_t, 2> features{};
        features[static_cast<std::size_t>(feature / 64)] |= std::uint64_t{1} << (feature % 64);
        return halide_can_use_target_features(2, features.data()) != 0;
    };
    const struct {
        ComputeAPI requested;
        ComputeAPI selected;
        bool opencl;
    } cases[] = {
        {ComputeAPI::OpenCL, ComputeAPI::OpenCL, true},
        {ComputeAPI::None, ComputeAPI::None, false},
        {ComputeAPI::Metal, ComputeAPI::None, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(static_cast<int>(c.requested));
        EXPECT_EQ(select_compute_api(c.requested), c.selected);
        EXPECT_EQ(selected_device_interface() != nullptr, c.opencl);
        EXPECT_EQ(can_use(halide_target_feature_opencl), c.opencl);
        EXPECT_FALSE(can_use(halide_target_feature_cuda));
    }
}

}  // namespace
}  // namespace vantrel
