#version 430

// Draws red, green and blue as areas that add up to grey where they overlap.
layout(location = 0) in vec2 place;
layout(location = 0) out vec4 color;
#include "histogram_buffer.glsl"

// Number of pixels that were counted, height of this drawing.
uniform vec4 params;

void main() {
    float position = clamp(place.x * float(level_count) - 0.5, 0.0, float(level_count - 1));
    int level = int(position);
    vec3 bars = mix(vec3(histogram[level].rgb), vec3(histogram[min(level + 1, level_count - 1)].rgb), fract(position));

    // A few high peaks may reach over the edge.
    float even_bar = params.x / float(level_count);
    uvec4 highest = histogram[highest_bar];
    float full_height = clamp(float(max(highest.r, max(highest.g, highest.b))), even_bar, 6.0 * even_bar);

    vec3 covered = clamp((0.95 * bars / full_height - place.y) * params.y + 0.5, 0.0, 1.0);
    color = vec4(0.06 + 0.7 * covered, 1.0);
}
