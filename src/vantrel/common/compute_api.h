#pragma once

#include <cstdint>
#include <string_view>

struct halide_device_interface_t;

namespace vantrel {

/// Where image pipelines run. None is the processor.
enum class ComputeAPI : int { None, CUDA, OpenCL, Vulkan, Metal, D3D12, Auto };

/// Reads a command-line or environment value in any case: "auto", "CUDA", "OpenCL" or "cl", "Vulkan" or "vk", "Metal"
/// or "mtl", "D3D12" or "direct3d"; empty, "None" or "CPU" for the processor. Anything else is logged and gives Auto.
ComputeAPI parse_compute_api(std::string_view text);

/// Tests the devices and settles on one API for the whole run. Called once at start, before any image pipeline: it also
/// sees to it that pipelines only ever choose variants for the selected API. `QF_COMPUTE_API` overrides `requested`.
/// Auto takes only a graphics card; OpenCL, asked for by name, takes any device.
ComputeAPI select_compute_api(ComputeAPI requested);

/// These two need a finished selection. Any thread.
ComputeAPI selected_compute_api();
/// Null for the processor.
const halide_device_interface_t* selected_device_interface();

/// The answer to the Halide runtime's question whether code built for these target features can run here.
int can_use_target_features(int word_count, const std::uint64_t* features);

}  // namespace vantrel
