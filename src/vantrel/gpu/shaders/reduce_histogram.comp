#version 430

// Finds the highest bar.
layout(local_size_x = 256) in;
#include "histogram_buffer.glsl"

void main() {
    int level = int(gl_LocalInvocationIndex);
    // Pure black and white often tower over the rest, which has to stay readable.
    if (level == 0 || level == level_count - 1) return;
    for (int channel = 0; channel < 4; ++channel) atomicMax(histogram[highest_bar][channel], histogram[level][channel]);
}
