#include "kiv/widgets/PaintedImage.h"

#include <vector>

#include "vg/Context.h"

namespace kiv {

PaintedImage::~PaintedImage() { reset(); }

vg::ImageHandle PaintedImage::get(vg::Context& drawing, const Painter& painter) {
    if (drawing_ != nullptr) return handle_;
    std::vector<std::uint8_t> rgba(static_cast<std::size_t>(side) * side * 4);
    painter(rgba);
    drawing_ = &drawing;
    handle_ = drawing.create_image(side, side, rgba);
    return handle_;
}

void PaintedImage::reset() {
    if (drawing_ != nullptr) drawing_->destroy_image(handle_);
    drawing_ = nullptr;
    handle_ = {};
}

}  // namespace kiv
