#version 430 core

in vec2 v_place;
in vec4 v_color;

uniform vec4 u_vg_gradient;
uniform vec4 u_vg_inner;
uniform vec4 u_vg_outer;

layout(location = 0) out vec4 color;

// The colour steps of a soft shadow would show on an even background. Noise of up to half a step hides them.
float noise() { return fract(52.9829189 * fract(dot(gl_FragCoord.xy, vec2(0.06711056, 0.00583715)))) - 0.5; }

void main() {
#ifdef BOX
    // u_vg_gradient holds half the box's width and height, each less the corner radius; then the radius, the feather.
    vec2 beyond = abs(v_place) - u_vg_gradient.xy;
    float outside = length(max(beyond, 0.0)) + min(max(beyond.x, beyond.y), 0.0) - u_vg_gradient.z;
    float part = clamp(outside / u_vg_gradient.w + 0.5, 0.0, 1.0);
    // Shadows end softly on both sides.
    part = part * part * (3.0 - 2.0 * part);
#else
    float part = clamp((length(v_place) - u_vg_gradient.x) / (u_vg_gradient.y - u_vg_gradient.x), 0.0, 1.0);
#endif
    // With the alpha multiplied in, a transparent end adds none of its colour.
    vec4 inner = vec4(u_vg_inner.rgb * u_vg_inner.a, u_vg_inner.a);
    vec4 outer = vec4(u_vg_outer.rgb * u_vg_outer.a, u_vg_outer.a);
    vec4 mixed = mix(inner, outer, part);
    color = vec4(mixed.rgb / max(mixed.a, 1e-6), mixed.a) * v_color;
    color.a += noise() / 255.0 * step(1e-6, color.a);
}
