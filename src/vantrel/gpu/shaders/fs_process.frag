#version 450

// Develops the photo: one pixel of the view.
layout(location = 0) in vec2 photo_uv;
layout(location = 1) in vec3 view_position;
layout(location = 2) flat in mat3 source_to_balanced_XYZ;
layout(location = 5) flat in mat3 source_to_balanced_screen;
layout(location = 8) flat in vec3 grey_balance;
layout(location = 9) flat in vec3 highlight_tint;
layout(location = 0) out vec4 color;

uniform vec4 u_crop;
uniform vec4 u_crop_info;
uniform vec4 u_exposure_EV;

#include "source_photo.glsl"
#include "highlights.glsl"
#include "screen.glsl"

// The share of the pixel that the photo covers, so that edges of a turned photo are smooth.
float photo_coverage() {
    vec2 pixels_inside = min(photo_uv, 1.0 - photo_uv) / fwidth(photo_uv) + 0.5;
    return clamp(min(pixels_inside.x, pixels_inside.y), 0.0, 1.0);
}

float crop_shade() {
    vec2 position = view_position.xy / view_position.z;
    vec2 pixels_inside = min(position - u_crop.xy, u_crop.zw - position) + 0.5;
    return min(pixels_inside.x, pixels_inside.y) >= 0.0 ? 1.0 : u_crop_info.x;
}

void main() {
    vec3 camera = rebuild_highlights(u_exposure_EV.w * photo_at(photo_uv), photo_uv);
    vec3 screen = source_to_balanced_screen * camera;
    color = vec4(srgb_encode(fit_into_screen_gamut(screen)), photo_coverage() * crop_shade());
}
