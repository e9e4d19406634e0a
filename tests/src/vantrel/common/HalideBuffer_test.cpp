#include "vantrel/common/HalideBuffer.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <future>
#include <numeric>
#include <vector>

#include "pipelines/vantrel_bilinear_resizer_u16_variants.h"
#include "vantrel/common/compute_api.h"

namespace vantrel {
namespace {

using Image = HalideBuffer<std::uint16_t, 3>;

Image counting_image(int width, int height) {
    Image image({width, height, 3});
    image.allocate_host();
    std::iota(image.data(), image.data() + image.number_of_elements(), std::uint16_t{0});
    image.set_host_dirty();
    return image;
}

TEST(HalideBuffer, moves_its_memory_and_leaves_nothing_behind) {
    const auto count_before = HalideBufferBase::live_count();
    Image image = counting_image(5, 4);
    EXPECT_EQ(image.memory_usage(), (MemoryUsage{.host_bytes = 104 + 2 * 5 * 4 * 3}));
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(image.data()) % 128, 0U);
    Image target = counting_image(2, 2);
    target = std::move(image);
    EXPECT_EQ(target(4, 3, 2), 59);
    EXPECT_EQ(image.host, nullptr);
    EXPECT_EQ(image.memory_usage(), MemoryUsage());
    EXPECT_EQ(HalideBufferBase::live_count(), count_before + 2);
}

TEST(HalideBuffer, crops_keep_coordinates_and_own_nothing) {
    const Image image = counting_image(8, 6);
    Image crop = image.cropped({3, 2, 0}, {4, 3, 3});
    EXPECT_EQ(crop(3, 2, 1), image(3, 2, 1));
    EXPECT_EQ(crop(6, 4, 2), image(6, 4, 2));
    EXPECT_FALSE(crop.owns_host_memory());
}

TEST(HalideBuffer, restoring_a_lost_image_keeps_no_other_waiting) {
    halide_device_interface_t dead{};
    dead.copy_to_host = [](void*, halide_buffer_t*) -> int { return halide_error_code_copy_to_host_failed; };
    dead.device_free = [](void*, halide_buffer_t* buffer) {
        buffer->device = 0;
        return 0;
    };
    Image lost({2, 2, 3}), other = counting_image(2, 2);
    lost.device = 1;
    lost.device_interface = &dead;
    lost.set_device_dirty();
    std::future<int> fetched;
    lost.restore = [&](HalideBufferBase&) {
        fetched = std::async(std::launch::async, [&] { return other.copy_to_host(); });
        return fetched.wait_for(std::chrono::seconds(10)) == std::future_status::ready;
    };
    EXPECT_EQ(lost.copy_to_host(), 0);
    EXPECT_FALSE(lost.device_dirty());
}

TEST(HalideBuffer, works_on_a_device_as_in_main_memory) {
    ASSERT_EQ(std::getenv("QF_COMPUTE_API"), nullptr) << "the variable would override this test's choice";
    ASSERT_EQ(select_compute_api(ComputeAPI::OpenCL), ComputeAPI::OpenCL);
    Image image = counting_image(64, 48);
    std::vector<std::vector<std::uint16_t>> results;
    for (const auto& variant : pipelines::testable(vantrel_bilinear_resizer_u16_variants)) {
        SCOPED_TRACE(variant.name);
        Image half({32, 24, 3});
        half.allocate_host();
        ASSERT_EQ(variant.run(&image, &half), 0);
        ASSERT_EQ(half.copy_to_host(), 0);
        results.emplace_back(half.data(), half.data() + half.number_of_elements());
        EXPECT_EQ(results.back(), results.front());
        EXPECT_EQ(half.memory_usage().device_bytes, variant.name == "opencl" ? half.size_bytes() : 0);

        // A crop writes into its parent, wherever that lies.
        Image whole({40, 30, 3});
        ASSERT_EQ(whole.allocate(half), 0);
        std::fill_n(whole.data(), whole.number_of_elements(), std::uint16_t{7});
        whole.set_host_dirty();
        if (whole.has_device_buffer()) {
            ASSERT_EQ(whole.device_interface->copy_to_device(nullptr, &whole, whole.device_interface), 0);
        }
        {
            Image corner = whole.cropped({0, 0, 0}, {32, 24, 3});
            ASSERT_EQ(variant.run(&image, &corner), 0);
            whole.set_device_dirty(corner.device_dirty());
        }
        ASSERT_EQ(whole.copy_to_host(), 0);
        EXPECT_EQ(whole(31, 23, 2), half(31, 23, 2));
        EXPECT_EQ(whole(32, 23, 2), 7);
    }
    EXPECT_EQ(results.size(), 4U);
}

}  // namespace
}  // namespace vantrel
