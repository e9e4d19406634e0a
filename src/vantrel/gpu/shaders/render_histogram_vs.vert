#version 430

layout(location = 0) in vec2 position;
layout(location = 1) in vec2 texture_coordinate;
layout(location = 0) out vec2 place;

void main() {
    // From the lower left corner.
    place = vec2(texture_coordinate.x, 0.5 + 0.5 * position.y);
    gl_Position = vec4(position, 0.0, 1.0);
}
