// The photo at the two levels of detail around the view's scale.
uniform sampler2D s_input_texture_0;
uniform sampler2D s_input_texture_1;
// Memory format, blend between the levels, the photo's width and height.
uniform vec4 u_input_metadata;
// Turn a place in the photo into the same place in a texture: times the scale, plus the offset. The texture may lack
// the photo's last pixels, or hold only a part of the photo. The pairs of x and y are for the two levels and the
// highlight ratios, in this order.
uniform vec4 u_level_scales[2];
uniform vec4 u_level_offsets[2];
// If each pixel of the view shows one texel: x and y are the step from a pixel's centre to its texel's centre, in
// texels, and z is 1. Otherwise all are 0.
uniform vec4 u_step_onto_texels;
uniform vec4 u_RAW_lum_coef;

#ifndef NO_PACKED_SOURCE
// Red, green and blue of a texel whose chroma is stored relative to its luma. `luma_weights` join the two parts of the luma, and
// `chroma_zero` is the code of grey.
vec3 decode_luma_chroma(vec4 texel, vec2 luma_weights, float chroma_zero) {
    float luma = dot(texel.ba, luma_weights);
    vec2 chroma = 2.0 * luma * (texel.rg - chroma_zero) * vec2(4.0, 1.0);
    return vec3(luma - chroma.y + 0.5 * chroma.x, luma + chroma.y, luma - chroma.y - 0.5 * chroma.x);
}

vec3 decode_texel(vec4 texel) {
    return u_input_metadata.x == 1.0 ? decode_luma_chroma(texel, vec2(255.0, 65280.0) / 65535.0, 127.0 / 255.0)
                                     : decode_luma_chroma(texel, vec2(1023.0, 3072.0) / 4095.0, 511.0 / 1023.0);
}

// Packed texels can't be mixed before they are decoded.
vec3 packed_level_at(sampler2D level, vec2 uv) {
    ivec2 last = textureSize(level, 0) - 1;
    vec2 position = uv * vec2(last + 1) - 0.5;
    ivec2 corner = ivec2(floor(position));
    vec2 share = position - vec2(corner);
    ivec2 low = clamp(corner, ivec2(0), last);
    ivec2 high = clamp(corner + 1, ivec2(0), last);
    vec3 top = mix(decode_texel(texelFetch(level, low, 0)), decode_texel(texelFetch(level, ivec2(high.x, low.y), 0)), share.x);
    vec3 bottom = mix(decode_texel(texelFetch(level, ivec2(low.x, high.y), 0)), decode_texel(texelFetch(level, high, 0)), share.x);
    return mix(top, bottom, share.y);
}

vec3 level_at(sampler2D level, vec2 uv) {
    return u_input_metadata.x == 0.0 ? textureLod(level, uv, 0.0).rgb : packed_level_at(level, uv);
}
#else
vec3 level_at(sampler2D level, vec2 uv) { return textureLod(level, uv, 0.0).rgb; }
#endif

// The whole photo's size in texels.
vec2 fine_level_size() { return vec2(textureSize(s_input_texture_0, 0)) * u_level_scales[0].xy; }
vec2 in_fine_level(vec2 uv) { return uv * u_level_scales[0].xy + u_level_offsets[0].xy; }
vec2 in_coarse_level(vec2 uv) { return uv * u_level_scales[0].zw + u_level_offsets[0].zw; }

// If each pixel of the view shows one texel, returns the centre of that texel, even where `uv` is a little off.
vec2 onto_texels(vec2 uv) {
    vec2 size = fine_level_size();
    return u_step_onto_texels.z == 0.0 ? uv : (floor(uv * size + u_step_onto_texels.xy) + 0.5) / size;
}

// Linear red, green and blue of the camera, 1 where the sensor clips.
vec3 fine_level_at(vec2 uv) { return u_exposure_EV.w * level_at(s_input_texture_0, in_fine_level(uv)); }
vec3 coarse_level_at(vec2 uv) { return u_exposure_EV.w * level_at(s_input_texture_1, in_coarse_level(uv)); }
