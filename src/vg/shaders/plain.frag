#version 430 core

in vec2 v_place;
in vec4 v_color;
in float v_contrast;

uniform sampler2D s_vg_image;

layout(location = 0) out vec4 color;

void main() {
    float coverage = texture(s_vg_image, v_place / vec2(textureSize(s_vg_image, 0))).r;
    coverage += v_contrast * coverage * (1.0 - coverage);
    color = vec4(v_color.rgb, v_color.a * coverage);
}
