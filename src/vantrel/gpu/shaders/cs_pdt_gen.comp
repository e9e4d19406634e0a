#version 430

// Draws the gradients over the photo: for each of its places the sum of what they change.
layout(local_size_x = 16, local_size_y = 16) in;
layout(binding = 0, rgba16f) writeonly uniform image2D changes_0;
layout(binding = 1, rgba16f) writeonly uniform image2D changes_1;
layout(binding = 2, rgba16f) writeonly uniform image2D changes_2;

struct LocalAdjustment {
    vec2 origin;
    vec2 row_0;
    vec2 row_1;
    float feather;
    float kind;
    vec4 changes[3];
};
layout(binding = 4, std430) readonly buffer Adjustments { LocalAdjustment adjustments[]; };

// Number of gradients plus a half, width, height.
uniform vec4 u_info;

const float kind_linear = 0.0;
const float kind_ellipse_outside = 2.0;

// Without a visible beginning and end.
float soft(float share) { return smoothstep(0.0, 1.0, share); }

float mask_at(LocalAdjustment adjustment, vec2 uv) {
    vec2 from_origin = uv - adjustment.origin;
    vec2 q = vec2(dot(adjustment.row_0, from_origin), dot(adjustment.row_1, from_origin));
    if (adjustment.kind == kind_linear) return soft(q.x);
    // An edge narrower than a texel would show steps.
    float within = soft((1.0 - length(q)) / max(adjustment.feather, 0.005));
    return adjustment.kind == kind_ellipse_outside ? 1.0 - within : within;
}

void main() {
    if (any(greaterThanEqual(vec2(gl_GlobalInvocationID.xy), u_info.yz))) return;
    vec2 uv = (vec2(gl_GlobalInvocationID.xy) + 0.5) / u_info.yz;
    vec4 sums[3] = {vec4(0.0), vec4(0.0), vec4(0.0)};
    for (int i = 0; i < int(u_info.x); ++i) {
        float mask = mask_at(adjustments[i], uv);
        for (int k = 0; k < 3; ++k) sums[k] += mask * adjustments[i].changes[k];
    }
    ivec2 texel = ivec2(gl_GlobalInvocationID.xy);
    imageStore(changes_0, texel, sums[0]);
    imageStore(changes_1, texel, sums[1]);
    imageStore(changes_2, texel, sums[2]);
}
