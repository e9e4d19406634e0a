// What the gradients change at each place of the photo, drawn by cs_pdt_gen.comp.
uniform sampler2D s_pdt_0;
uniform sampler2D s_pdt_1;
uniform sampler2D s_pdt_2;

// In the units of LocalAdjustment.
struct LocalChanges {
    float exposure;
    float contrast;
    float contrast_locality;
    float contrast_turning_point;
    float white_balance_long;
    float white_balance_short;
    float saturation;
    float texture_boost;
    float quick_denoise;
    float sharpening;
    float color_denoising;
};

const LocalChanges no_local_changes = LocalChanges(0.0, 0.0, 0.0, 0.0, 0.0, 0.0, 0.0, 0.0, 0.0, 0.0, 0.0);

LocalChanges local_changes_at(vec2 uv) {
    vec4 a = u_effect_strengths_0.z * texture(s_pdt_0, uv);
    vec4 b = u_effect_strengths_0.z * texture(s_pdt_1, uv);
    vec4 c = u_effect_strengths_0.z * texture(s_pdt_2, uv);
    return LocalChanges(a.x, a.y, a.z, a.w, b.x, b.y, b.z, b.w, c.x, c.y, c.z);
}

// Exposure and white balance.
vec3 balance_locally(vec3 xyz, LocalChanges local) {
    vec3 gains = vec3(exp(local.white_balance_long), 1.0, exp(local.white_balance_short));
    const vec3 white = vec3(0.95047, 1.0, 1.08883);
    float white_luminance = (u_LMS_to_XYZ * (gains * (u_XYZ_to_LMS * white))).y;
    return exp2(local.exposure) / white_luminance * (u_LMS_to_XYZ * (gains * (u_XYZ_to_LMS * xyz)));
}

void change_locally(inout Contrast contrast, LocalChanges local) {
    contrast.amount = max(contrast.amount + local.contrast, -1.0);
    contrast.locality = clamp(contrast.locality + local.contrast_locality, 0.0, 1.0);
    contrast.turning_point = clamp(contrast.turning_point + local.contrast_turning_point, 0.05, 0.95);
}
