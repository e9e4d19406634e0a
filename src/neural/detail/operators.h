#pragma once

#include "neural/Network.h"

namespace neural {

/// Brings a convolution's weights and bias into the order in which `evaluate` reads them.
void pack_convolution(Layer& layer);

/// The layer has passed the checks of Network. Only `add` reads `other`.
Tensor evaluate(const Layer& layer, const Tensor& input, const Tensor& other, bool use_avx2);

}  // namespace neural
