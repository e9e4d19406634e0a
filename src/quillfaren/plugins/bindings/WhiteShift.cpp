#include "quillfaren/plugins/bindings/WhiteShift.h"

#include "color/temperature.h"
#include "vantrel/adjustments/AdjustmentsModel.h"

namespace quillfaren::plugins::bindings {

void WhiteShift::apply_to(vantrel::AdjustmentsModel& model) const {
    const auto white = color::xyToTemperatureTint(model.source_illuminant.xy.value_or(model.destination_illuminant),
                                                  color::active_tint_model);
    model.source_illuminant = {
        .mode = vantrel::SourceIlluminant::Mode::manual,
        .xy = color::temperatureTintToXy(color::active_tint_model,
                                         white.temperature_k * temperature_factor + temperature_k, white.tint + tint)};
}

}  // namespace quillfaren::plugins::bindings
