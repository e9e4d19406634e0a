// What the blur passes blur, and the main pass compares with.

float tone_of(vec3 camera) { return sqrt(max(dot(u_RAW_lum_coef.rgb, camera), 0.0)); }

// Red and blue against green as a share of all light, grey_balance applied: 0 is grey.
const float trace_of_light = 1e-4;
vec2 chroma_of(vec3 light) { return (light.rb - light.g) / (light.r + light.g + light.b + trace_of_light); }

// Chroma is kept in bytes. They are finer near grey, where a step would show.
const float fine_range = 0.25;
vec2 encode_chroma(vec2 chroma) { return 0.5 + 0.5 * (1.0 + fine_range) * chroma / (abs(chroma) + fine_range); }
vec2 decode_chroma(vec2 code) {
    vec2 companded = (2.0 * code - 1.0) / (1.0 + fine_range);
    return fine_range * companded / (1.0 - abs(companded));
}
