#pragma once

#include <cstdint>

namespace vantrel {

inline constexpr std::int32_t cpu_sse41 = 1 << 0;
inline constexpr std::int32_t cpu_avx = 1 << 1;
inline constexpr std::int32_t cpu_avx2 = 1 << 2;
inline constexpr std::int32_t cpu_avx512f = 1 << 3;
inline constexpr std::int32_t cpu_avx512bw = 1 << 4;
inline constexpr std::int32_t cpu_avx512ifma = 1 << 5;

/// The vector extensions that both the processor and the operating system support, as a set of the bits above. Any
/// thread.
std::int32_t cpu_simd_flags();

}  // namespace vantrel
