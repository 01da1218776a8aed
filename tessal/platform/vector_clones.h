// Lets a plain loop use the widest vectors that the machine has.
//
//   TESSAL_VECTOR_CLONES void Scale(std::span<std::int32_t> values, std::int32_t factor) { ... }
//
// The function is compiled twice, and the first call picks the version. Results are the same, since
// these are integers. Elsewhere than on Linux there is one version only; so there is of members of
// a template that a header declares with `extern template`. Clang has one, too: up to version 22 it
// leaves out inline functions that only such versions call, and the linker misses them.
#pragma once

#if defined(__x86_64__) && defined(__ELF__) && !defined(__clang__) && \
    !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define TESSAL_VECTOR_CLONES __attribute__((target_clones("avx2", "default"), optimize("O3")))
#else
#define TESSAL_VECTOR_CLONES
#endif
