#pragma once

#include "vantrel/common/compute_api.h"

namespace pipelines {

/// `run` is an image pipeline for the selected compute device or, as long as there is none, for the processor. Halide's
/// own dispatcher would keep to what it has chosen at the first call, but a device may fail.
template <auto on_device, auto on_processor>
struct Dispatch;

template <typename... Arguments, int (*on_device)(Arguments...), int (*on_processor)(Arguments...)>
struct Dispatch<on_device, on_processor> {
    static int run(Arguments... arguments) {
        return vantrel::has_compute_device() ? on_device(arguments...) : on_processor(arguments...);
    }
};

}  // namespace pipelines
