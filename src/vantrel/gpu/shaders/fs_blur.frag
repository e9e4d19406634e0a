#version 430

// One of the two passes of a blur: PASS 1 runs along the rows of the photo, 2 along the columns of the first one's
// result. BLUR_CHROMA blurs the colours; without it, the tones are blurred.

layout(location = 0) in vec2 photo_uv;
layout(location = 8) flat in vec3 grey_balance;
layout(location = 9) flat in vec3 highlight_tint;
layout(location = 0) out vec4 color;

// Radius in texels, a texel's width in the photo for pass 1, its height for pass 2.
uniform vec4 u_blur_settings;
uniform vec4 u_exposure_EV;

#include "source_photo.glsl"
#include "highlights.glsl"
#include "blurred_values.glsl"

#if PASS == 1
vec4 value_at(vec2 uv) {
    vec3 camera = rebuild_highlights(fine_level_at(uv), rims_at(uv));
#ifdef BLUR_CHROMA
    vec3 light = camera * grey_balance;
    return vec4(chroma_of(light), chroma_noise(light), 1.0);
#else
    return vec4(tone_of(camera), 0.0, 0.0, 1.0);
#endif
}
#elif defined(BLUR_CHROMA)
uniform vec4 u_denoise_texture_rect;
vec4 value_at(vec2 uv) { return texture(s_input_texture_0, u_denoise_texture_rect.xy + uv * u_denoise_texture_rect.zw); }
#else
uniform vec4 u_sharpen_texture_rect;
vec4 value_at(vec2 uv) { return texture(s_input_texture_0, u_sharpen_texture_rect.xy + uv * u_sharpen_texture_rect.zw); }
#endif

void main() {
    float radius = max(u_blur_settings.x, 0.3);
    // Neighbouring texels are read in one go, halfway between them.
    float step_texels = min(1.5, 0.75 * radius);
    int reach = int(ceil(2.5 * radius / step_texels));
#if PASS == 1
    vec2 along = vec2(step_texels * u_blur_settings.y, 0.0);
    // The result may have fewer rows than the photo: each stands for several.
    float row_height = abs(dFdy(photo_uv.y));
    int rows = clamp(int(ceil(0.5 * row_height * fine_level_size().y)), 1, 8);
#else
    vec2 along = vec2(0.0, step_texels * u_blur_settings.z);
    float row_height = 0.0;
    int rows = 1;
#endif
#ifdef BLUR_CHROMA
    vec4 own = value_at(photo_uv);
#endif
    vec4 sum = vec4(0.0);
    float weights = 0.0;
    // With the test at the start, a software renderer would go through one more round.
    int i = -reach, row = 0;
    do {
        float distance = float(i) * step_texels / radius;
        float offset = row_height * ((float(row) + 0.5) / float(rows) - 0.5);
        vec4 value = value_at(clamp(photo_uv + float(i) * along + vec2(0.0, offset), 0.0, 1.0));
        float farness = distance * distance;
#ifdef BLUR_CHROMA
        // Colours stay on their side of an edge, or a greyish line would run along it.
        vec2 difference = (value.rg - own.rg) / (0.7 * own.b);
        farness += dot(difference, difference);
#endif
        float weight = exp(-0.5 * farness);
        sum += weight * value;
        weights += weight;
        row = row + 1 < rows ? row + 1 : 0;
        i += row == 0 ? 1 : 0;
    } while (i <= reach);
    color = sum / weights;
}
