#version 430

// Counts the levels of a picture, in tiles of 16 × 16 pixels.
layout(local_size_x = 16, local_size_y = 16) in;
#include "histogram_buffer.glsl"

uniform sampler2D s_picture;

shared uint counts[level_count][4];

void main() {
    int thread = int(gl_LocalInvocationIndex);
    for (int channel = 0; channel < 4; ++channel) counts[thread][channel] = 0u;
    barrier();

    ivec2 position = ivec2(gl_GlobalInvocationID.xy);
    if (all(lessThan(position, textureSize(s_picture, 0)))) {
        vec4 pixel = texelFetch(s_picture, position, 0);
        // What lies outside the crop is shaded, and doesn't count.
        if (pixel.a > 0.99) {
            vec4 channels = vec4(pixel.rgb, dot(pixel.rgb, vec3(0.2126, 0.7152, 0.0722)));
            ivec4 levels = ivec4(clamp(channels, 0.0, 1.0) * 255.0 + 0.5);
            for (int channel = 0; channel < 4; ++channel) atomicAdd(counts[levels[channel]][channel], 1u);
        }
    }
    barrier();

    for (int channel = 0; channel < 4; ++channel) {
        if (counts[thread][channel] != 0u) atomicAdd(histogram[thread][channel], counts[thread][channel]);
    }
}
