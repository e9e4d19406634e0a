#include "vantrel/adjustments/restrain_settings.h"

#include "vantrel/adjustments/detail/adjustment_fields.h"

namespace vantrel {

void restrain_settings(AdjustmentsModel& model, std::uint64_t groups) {
    detail::for_each_field(groups, [&](const auto& field) {
        if (field.restrain) field.restrain(model.*field.member);
    });
}

}  // namespace vantrel
