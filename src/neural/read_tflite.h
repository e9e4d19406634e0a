#pragma once

#include <cstddef>
#include <span>

#include "neural/Network.h"

namespace neural {

/// Reads a TensorFlow Lite file whose network takes three channels and needs only what a Layer can do. The sizes that
/// it was trained for are ignored, and so are reshapes: outputs keep their rows and columns. `bytes` must be aligned to
/// four.
vantrel::Result<Network> read_tflite(std::span<const std::byte> bytes);

}  // namespace neural
