// What developers see of the highlights while the first debug bits are set.
uniform vec4 u_debug_bits;

bool debug_bit(int bit) { return (int(u_debug_bits.x) >> bit & 1) != 0; }

// The rebuilt colour, or what the debug bits show in its place.
vec3 debug_highlights(vec3 camera, vec3 rebuilt, vec2 uv) {
    float brightest = max(camera.r, max(camera.g, camera.b));
    bool clips = brightest >= u_hlrec_params.x;
    if (debug_bit(0)) return camera;
    if (debug_bit(1)) {
        if (debug_bit(3)) return clips || brightest < 0.3 ? vec3(0.0) : camera;
        if (debug_bit(2)) return clips ? vec3(0.0) : camera;
        return vec3(greaterThanEqual(camera, vec3(u_hlrec_params.x))) / grey_balance;
    }
    vec3 tint = probable_tint(camera, rims_at(uv));
    if (debug_bit(2)) return vec3(length(rebuilt - camera)) / grey_balance;
    if (debug_bit(3)) return 0.5 * tint / grey_balance;
    if (debug_bit(4) && clips) return brightest / grey_balance;
    if (debug_bit(5) && clips) return mix(rebuilt, max(rebuilt.r, max(rebuilt.g, rebuilt.b)) / grey_balance, 0.5);
    return rebuilt;
}
