// Effects that compare a pixel with its surroundings. They read a grid of the photo's log luminance: cells across the photo by ranges of
// luminance, so that the mean around a pixel leaves out what lies across an edge.

// Of the pixels with a similar tone: the sum of their ln luminance, and their weight, about 1 where all are alike.
uniform sampler3D s_bilateral_grid_blurred;
// The share of darker pixels in a wide part of the photo around.
uniform sampler3D s_bilateral_grid_cumsum;
uniform vec4 u_bilateral_grid_sample_correction_factor;

const float ln_darkest = -9.7039995;  // of 1 / 16383

struct Surroundings {
    float ln_luminance;       // of the pixel
    float ln_mean_luminance;  // around it
    float similar_share;      // of the surroundings
    vec2 cell;
};

float ln_luminance_of(vec3 camera) { return log(max(dot(u_RAW_lum_coef.rgb, camera), 6.1e-5)); }
float range_of(float ln_luminance) { return 1.0 - ln_luminance / ln_darkest; }

Surroundings surroundings_at(vec3 camera, vec2 uv) {
    vec2 cell = uv * u_bilateral_grid_sample_correction_factor.xy;
    // The grid was made from highlights that the sensor had clipped at 1.
    float seen = ln_luminance_of(min(camera, 1.0));
    vec2 sum_and_weight = texture(s_bilateral_grid_blurred, vec3(cell, range_of(seen))).rg;
    float detail = seen - sum_and_weight.r / max(sum_and_weight.g, 1e-9);
    float ln_luminance = ln_luminance_of(camera);
    return Surroundings(ln_luminance, ln_luminance - detail, min(sum_and_weight.g, 1.0), cell);
}

// The change of ln luminance towards equally many pixels for each tone.
float ln_equalizing_change(Surroundings around) {
    float ranges = u_hf.w;
    float ln_tone = mix(around.ln_mean_luminance, around.ln_luminance, 0.5);
    float depth = (range_of(ln_tone) * ranges + 0.5) / (ranges + 1.0);
    float darker = texture(s_bilateral_grid_cumsum, vec3(around.cell, depth)).r;
    float change = u_exposure_EV.y + 4.5 * (darker - 0.5) - ln_tone;
    // Darkening is weaker than brightening, or the picture would look muddy.
    return change * mix(0.2, 0.7, smoothstep(-1.5, 1.5, change));
}

float ln_tone_change(Surroundings around, LocalChanges local) {
    // Weighing by the share leaves edges alone, where a halo would appear (Aubry et al., Fast Local Laplacian Filters, 2014).
    float texture_detail = around.similar_share * (around.ln_luminance - around.ln_mean_luminance);
    float change = clamp(u_hf.x + local.texture_boost, -1.0, 2.0) * texture_detail;
    if (u_hf.z > 0.0) change += u_hf.z * ln_equalizing_change(around);
    if (u_exposure_EV.z > 0.0) {
        float over_mean = around.ln_mean_luminance - u_exposure_EV.y;
        change += 0.693147 * u_exposure_EV.z * curve_at(row_homomorphic_curve, 0.1 * over_mean + 0.5);
    }
    return change;
}
