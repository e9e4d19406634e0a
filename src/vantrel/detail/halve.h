#pragma once

#include <memory>

#include "vantrel/Engine.h"

namespace vantrel::detail {

/// The next coarser level of detail: half as wide and high, but at least one pixel. `mosaic` only matters if `source`
/// is level 0. Any thread.
Result<std::unique_ptr<EngineDataFrameLOD>> halve(const EngineDataFrameLOD& source,
                                                  const image_processing::CfaLayout& mosaic,
                                                  const ds::ColorInfo& colors, Halving halving);

}  // namespace vantrel::detail
