// How often each of 256 levels occurs in red, green, blue and luminance. reduce_histogram.comp fills `highest_bar`.
const int level_count = 256;
const int element_count = 516;
const int highest_bar = 512;
layout(std430, binding = 1) buffer Histogram { uvec4 histogram[element_count]; };
