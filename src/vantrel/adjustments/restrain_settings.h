#pragma once

#include <cstdint>

namespace vantrel {

class AdjustmentsModel;

/// Brings those settings of the groups into bounds that don't know their own, as reading them from a file does.
void restrain_settings(AdjustmentsModel& model, std::uint64_t groups);

}  // namespace vantrel
