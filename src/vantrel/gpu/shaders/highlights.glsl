// Clip threshold, smoothness, share of the surroundings' colour.
uniform vec4 u_hlrec_params;

// The colour that a burnt-out area probably had, as grey_balance leaves it: 1 is grey.
#if HIGHLIGHT_MAP != 0
// Colour of the surroundings for each place: ln r/g, ln g/b, ln b/r and how sure it is.
uniform sampler2D s_highlight_ratios;

vec3 probable_tint(vec2 uv) {
    vec4 ratios = texture(s_highlight_ratios, uv * u_level_scales[1].xy);
    vec3 surroundings = exp(vec3(ratios.x, 0.0, -ratios.y)) * grey_balance / grey_balance.g;
    // Far from the rim the certainty settles at 0.8. A sensor that clips earlier than it says has misled the map.
    float trust = smoothstep(0.0, 0.6, ratios.w) * smoothstep(0.9, 0.96, u_hlrec_params.x);
    return mix(highlight_tint, surroundings, u_hlrec_params.z * trust);
}
#else
vec3 probable_tint(vec2 uv) { return highlight_tint; }
#endif

// From here on a channel may be clipped.
float first_doubt() { return u_hlrec_params.x * (1.0 - 0.05 * u_hlrec_params.y) - 0.001; }

// Channels clip one after another, and would leave a tint in bright areas. A clipped channel was at least as bright as the sensor could
// tell; the others tell how much brighter.
vec3 rebuild_highlights(vec3 camera, vec3 tint) {
    float threshold = u_hlrec_params.x;
    float smoothness = u_hlrec_params.y;
    if (max(camera.r, max(camera.g, camera.b)) <= first_doubt()) return camera;

    vec3 clipped = smoothstep(vec3(first_doubt()), vec3(threshold), camera);
    // Once the last channel clips all colour is lost. It fades before, or the burnt-out area would have a sharp rim.
    vec3 last_to_clip = min(clipped.gbr, clipped.brg);
    clipped = max(clipped, last_to_clip * smoothstep(vec3(threshold * (1.0 - 0.5 * smoothness) - 0.001), vec3(threshold), camera));

    vec3 to_grey = grey_balance / tint;
    // Means of square roots meet the colours at the rim of a clipped area better than means of light.
    vec3 seen = sqrt(max(camera * to_grey, 0.0));
    vec3 light = seen;
    // Clipped channels lean on each other as well, so their estimates settle in a few rounds.
    for (int i = 0; i < 4; ++i) {
        light.g = mix(seen.g, max(seen.g, 0.5 * (light.r + light.b)), clipped.g);
        light.b = mix(seen.b, max(seen.b, 0.5 * (light.r + light.g)), clipped.b);
        light.r = mix(seen.r, max(seen.r, 0.5 * (light.g + light.b)), clipped.r);
    }
    return light * light / to_grey;
}
