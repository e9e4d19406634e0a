// Effects that compare a pixel with its surroundings. They read a grid of the photo's log luminance: cells across the photo by ranges of
// luminance, so that the mean around a pixel leaves out what lies across an edge.

// Sum of ln luminance, and weight.
uniform sampler3D s_bilateral_grid_blurred;
// The share of the cell's pixels that are darker.
uniform sampler3D s_bilateral_grid_cumsum;
uniform vec4 u_bilateral_grid_sample_correction_factor;
// Texture boost, quick denoise, histogram equalisation, number of the grid's ranges.
uniform vec4 u_hf;

const float ln_darkest = -9.7039995;  // of 1 / 16383

struct Surroundings {
    float ln_luminance;       // of the pixel
    float ln_mean_luminance;  // around it
    vec3 grid_position;
};

Surroundings surroundings_at(vec3 camera, vec2 uv) {
    float ln_luminance = log(clamp(dot(u_RAW_lum_coef.rgb, camera), 6.1e-5, 1.0));
    vec3 position = vec3(uv * u_bilateral_grid_sample_correction_factor.xy, 1.0 - ln_luminance / ln_darkest);
    vec2 sum_and_weight = texture(s_bilateral_grid_blurred, position).rg;
    return Surroundings(ln_luminance, sum_and_weight.r / max(sum_and_weight.g, 1e-9), position);
}

// How noisy a pixel may be, in ln luminance.
float expected_noise(float ln_luminance) { return 0.05 * exp(-0.25 * ln_luminance); }

float ln_tone_change(Surroundings around, LocalChanges local) {
    float detail = around.ln_luminance - around.ln_mean_luminance;
    float change = (u_hf.x + local.texture_boost) * detail;

    float relative_detail = detail / expected_noise(around.ln_luminance);
    change -= clamp(u_hf.y + local.quick_denoise, 0.0, 1.0) * detail * exp(-relative_detail * relative_detail);

    if (u_hf.z > 0.0) {
        float ranges = u_hf.w;
        float depth = (around.grid_position.z * ranges + 0.5) / (ranges + 1.0);
        float darker = texture(s_bilateral_grid_cumsum, vec3(around.grid_position.xy, depth)).r;
        // Equally many pixels for each tone, five steps of ln luminance around the photo's mean.
        change += u_hf.z * (u_exposure_EV.y + 5.0 * (darker - 0.5) - around.ln_luminance);
    }
    if (u_exposure_EV.z > 0.0) {
        float over_mean = around.ln_mean_luminance - u_exposure_EV.y;
        change += 0.693147 * u_exposure_EV.z * curve_at(row_homomorphic_curve, 0.1 * over_mean + 0.5);
    }
    return change;
}
