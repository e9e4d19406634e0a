#version 450

layout(location = 0) in vec2 uv;
layout(location = 0) out vec4 color;
uniform sampler2D s_input_texture_0;

void main() { color = vec4(texture(s_input_texture_0, uv).rgb, 1.0); }
