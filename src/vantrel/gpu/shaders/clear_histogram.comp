#version 430

layout(local_size_x = 256) in;
#include "histogram_buffer.glsl"

void main() {
    for (int i = int(gl_LocalInvocationIndex); i < element_count; i += 256) histogram[i] = uvec4(0);
}
