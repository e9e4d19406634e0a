#pragma once

#include "kiv/Component.h"

namespace kiv {

/// Counts the frames in which it is drawn, in changing colours, so that needless frames are seen.
class RerenderIndicator : public Component {
public:
    RerenderIndicator();

    void layout(DrawContext& context, LayoutPass pass) override;
    void draw(DrawContext& context) override;

    int count = 0;
};

}  // namespace kiv
