// The photo at any place, with its highlights rebuilt.

// A mix of clipped texels and others doesn't look clipped, and would stay pink.
bool mixes_clipped_texels(vec2 uv) {
#if PACKED_SOURCE != 0
    return false;
#else
    vec4 greens = u_exposure_EV.w * textureGather(s_input_texture_0, in_fine_level(uv), 1);
    vec2 brighter = max(greens.xy, greens.zw), darker = min(greens.xy, greens.zw);
    return max(brighter.x, brighter.y) > first_doubt() && min(darker.x, darker.y) < u_hlrec_params.x;
#endif
}

vec3 rebuilt_fine_level_at(vec2 uv) {
    Rims rims = rims_at(uv);
    vec2 size = fine_level_size();
    vec2 position = uv * size - 0.5;
    bool one_by_one = mixes_clipped_texels(uv) && any(greaterThan(abs(position - round(position)), vec2(1.0 / 512.0)));

    // A software renderer goes through each body once, even that of a loop without rounds: so there is one, with its test at the end.
    vec3 camera = vec3(0.0);
    int i = 0;
    do {
        vec2 texel = one_by_one ? floor(position) + vec2(i & 1, i >> 1) : position;
        vec2 share = 1.0 - abs(position - texel);
        camera += share.x * share.y * rebuild_highlights(fine_level_at((texel + 0.5) / size), rims);
    } while (one_by_one && ++i < 4);
    return camera;
}

vec3 photo_at(vec2 uv) {
    vec3 seen = fine_level_at(uv);
    vec3 camera = NO_HIGHLIGHTS != 0 ? seen : rebuilt_fine_level_at(uv);

    float blend = u_input_metadata.y;
    if (NO_LEVEL_BLEND != 0 || blend == 0.0) return camera;
    // Between two levels the finer one alone has all the detail, and loses some to the interpolation. Its difference from the coarser one
    // brings that back. The amount was fitted to pictures that a Lanczos filter made smaller.
    float coarse_over_fine = dot(coarse_level_at(uv), vec3(1.0)) / max(dot(seen, vec3(1.0)), 1e-6);
    return camera * max(1.0 + 0.3 * (1.0 - blend) * (1.0 - coarse_over_fine), 0.0);
}
