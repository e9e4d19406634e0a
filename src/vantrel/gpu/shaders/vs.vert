#version 450

layout(location = 0) in vec2 position;
layout(location = 1) in vec2 texture_coordinate;
layout(location = 0) out vec2 uv;
uniform mat4 u_modelViewProj;

void main() {
    uv = texture_coordinate;
    gl_Position = u_modelViewProj * vec4(position, 0.0, 1.0);
}
