#pragma once

#include "vantrel/adjustments/RenderParameters.h"
#include "vantrel/adjustments/ViewGeometry.h"

/// Where the corrected picture finds its pixels in the photo as the lens drew it; gpu/shaders/lens.glsl does the same
/// for each pixel.
namespace vantrel::pipeline {

/// Changes the distortion so that the picture is enlarged just enough to have no empty corners or edges.
/// `aspect_ratio` is the photo's width over its height.
void enlarge_to_fill(RenderParameters& parameters, double aspect_ratio);

/// The part of the photo that a render into a view of this size reads, in normalised source coordinates: what the view
/// shows, where the lens drew it, and as much around it as the effects look at.
Box needed_source_box(const ViewGeometry& geometry, const RenderParameters& parameters, double view_width,
                      double view_height);
/// The same for a box in view coordinates.
Box needed_source_box(const ViewGeometry& geometry, const RenderParameters& parameters, const Box& in_view);

}  // namespace vantrel::pipeline
