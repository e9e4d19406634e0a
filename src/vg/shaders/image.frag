#version 430 core

in vec2 v_place;
in vec4 v_color;

uniform sampler2D s_vg_image;

layout(location = 0) out vec4 color;

void main() { color = texture(s_vg_image, v_place) * v_color; }
