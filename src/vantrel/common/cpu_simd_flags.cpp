#include "vantrel/common/cpu_simd_flags.h"

namespace vantrel {

std::int32_t cpu_simd_flags() {
    static const std::int32_t flags = [] {
        // The first call may come from a static constructor, before the compiler's own has run.
        __builtin_cpu_init();
        return (__builtin_cpu_supports("sse4.1") ? cpu_sse41 : 0) | (__builtin_cpu_supports("avx") ? cpu_avx : 0) |
               (__builtin_cpu_supports("avx2") ? cpu_avx2 : 0) | (__builtin_cpu_supports("avx512f") ? cpu_avx512f : 0) |
               (__builtin_cpu_supports("avx512bw") ? cpu_avx512bw : 0) |
               (__builtin_cpu_supports("avx512ifma") ? cpu_avx512ifma : 0);
    }();
    return flags;
}

}  // namespace vantrel
