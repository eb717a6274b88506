//===- DataLayout.h - Data layout strings -----------------------*- C++ -*-===//
//
// Structures have the same layout on the device and in the application, which
// share them. So pointers to global, constant and generic memory take as much
// space as the application's. Private pointers have 32 bits, but the alignment
// of the others: programs also share structures with unqualified pointers,
// which the application fills for itself. Local pointers always have 32 bits.
//
// If only the application has 64-bit pointers, the device's have 32 bits with
// an alignment of 64. If only the device has them, the high halves of all
// addresses are 0.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_DATALAYOUT_H
#define KCLC_CHIP_DATALAYOUT_H

constexpr const char *getKGPUDataLayout(bool DeviceIs64, bool ApplicationIs64) {
  return !ApplicationIs64 ? "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-"
                            "i16:16:16-n8:16:32"
         : DeviceIs64
             ? "e-p0:32:64-p1:64:64-p2:64:64-p3:32:32-p4:64:64-f16:16:16-"
               "f32:32:32-i64:64:64-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
             : "e-p0:32:64-p1:32:64-p2:32:64-p3:32:32-p4:32:64-f16:16:16-"
               "f32:32:32-i64:64:64-i32:32:32-i8:8:8-i16:16:16-n8:16:32";
}

#endif // KCLC_CHIP_DATALAYOUT_H
