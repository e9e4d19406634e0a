#pragma once

#include <memory>

#include "vantrel/Engine.h"

namespace vantrel::detail {

/// The level below the given one: half as wide and high, but at least one pixel. `mosaic` is that of the photo's level
/// 0. Any thread.
Result<std::unique_ptr<EngineDataFrameLOD>> halve(const EngineDataFrameLOD& source,
                                                  const image_processing::CfaLayout& mosaic,
                                                  const ds::ColorInfo& colors, Halving halving);

}  // namespace vantrel::detail
