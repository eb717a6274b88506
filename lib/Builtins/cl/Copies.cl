//===- Copies.cl - Copies between local and global memory by work-groups --===//

#include "Library.h"

static uint getGroupSize(void) {
  return (uint)get_local_size(0) * (uint)get_local_size(1) *
         (uint)get_local_size(2);
}

// Each work-item copies blocks of 16 bytes; the first one also copies the
// remaining bytes. The instructions need constant sizes.
#define COPY_REST(TRANSFER, PIECE)                                             \
  if (size & PIECE) {                                                          \
    TRANSFER(to, from, PIECE);                                                 \
    to += PIECE;                                                               \
    from += PIECE;                                                             \
  }
#define COPY(NAME, TO, FROM, TRANSFER)                                         \
  void NAME(TO char *to, const FROM char *from, uint size) {                   \
    const uint id = get_local_linear_id(), pieces = size >> 4;                 \
    for (uint i = id; i < pieces; i += getGroupSize())                         \
      TRANSFER(to + i * 16, from + i * 16, 16);                                \
    if (id)                                                                    \
      return;                                                                  \
    to += pieces << 4;                                                         \
    from += pieces << 4;                                                       \
    COPY_REST(TRANSFER, 8)                                                     \
    COPY_REST(TRANSFER, 4)                                                     \
    COPY_REST(TRANSFER, 2)                                                     \
    COPY_REST(TRANSFER, 1)                                                     \
  }
COPY(__copy_to_local, local, global, __kstr_internal_kgpu_g2l)
COPY(__copy_to_global, global, local, __kstr_internal_kgpu_l2g)

// \p stride applies to global memory. Local memory is contiguous.
#define STRIDED_COPY(BYTES, TYPE)                                              \
  void __strided_copy_to_local_##BYTES(local TYPE *to, global TYPE *from,      \
                                       uint count, uint stride) {              \
    for (uint i = get_local_linear_id(); i < count; i += getGroupSize())       \
      to[i] = from[i * stride];                                                \
  }                                                                            \
  void __strided_copy_to_global_##BYTES(global TYPE *to, local TYPE *from,     \
                                        uint count, uint stride) {             \
    for (uint i = get_local_linear_id(); i < count; i += getGroupSize())       \
      to[i * stride] = from[i];                                                \
  }
STRIDED_COPY(1, uchar)
STRIDED_COPY(2, ushort)
STRIDED_COPY(4, uint)
STRIDED_COPY(8, uint2)
STRIDED_COPY(16, uint4)
STRIDED_COPY(32, uint8)
STRIDED_COPY(64, uint16)
STRIDED_COPY(128, ulong16)
