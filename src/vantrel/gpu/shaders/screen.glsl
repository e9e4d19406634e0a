// From linear sRGB, which may lie outside of what a screen shows, to the values of a picture.

vec3 fit_into_screen_gamut(vec3 rgb) {
    float brightest = max(rgb.r, max(rgb.g, rgb.b));
    float darkest = min(rgb.r, min(rgb.g, rgb.b));
    if (brightest <= 1.0 && darkest >= 0.0) return rgb;
    return clamp(rgb, 0.0, 1.0);
}

vec3 srgb_encode(vec3 linear) {
    return mix(12.92 * linear, 1.055 * pow(max(linear, 1e-6), vec3(1.0 / 2.4)) - 0.055, greaterThan(linear, vec3(0.0031308)));
}
