//===- DataLayout.h - Sizes of types in the two forms of the target -------===//
//
// The 64-bit form has wide pointers into global, constant and generic memory;
// private and local ones stay narrow.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_DATALAYOUT_H
#define KCLC_CHIP_DATALAYOUT_H

constexpr const char *getKGPUDataLayout(bool Is64) {
  return Is64 ? "e-p0:32:32-p1:64:64-p2:64:64-p3:32:32-p4:64:64-f16:16:16-"
                "f32:32:32-i64:64:64-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
              : "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-"
                "n8:16:32";
}

#endif // KCLC_CHIP_DATALAYOUT_H
