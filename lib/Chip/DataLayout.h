//===- DataLayout.h - Sizes of types in the forms of the target -*- C++ -*-===//
//
// Structures have the same layout for the device and for the application that
// shares them. Pointers into global, constant and generic memory are as wide as
// the application's. So is the place of a private one, of which it fills 32
// bits: programs share structures with plain pointers, which the application
// fills for itself. Local pointers are always narrow.
//
// Where only the application has wide pointers, those of the device have 32
// bits in a place of 64. Where only the device has them, the high words of all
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
