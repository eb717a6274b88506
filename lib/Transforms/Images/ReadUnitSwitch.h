//===- ReadUnitSwitch.h - Reads of texels by the other unit -----*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_IMAGES_READUNITSWITCH_H
#define KCLC_TRANSFORMS_IMAGES_READUNITSWITCH_H

namespace llvm {
class CallInst;

namespace KGPU {

/// The read that \p Call does by the texture unit (llvm.kgpu.isample) or by the
/// memory unit (llvm.kgpu.load.uav), by the other one. Both name the image by
/// the same slot. Stands in front of \p Call, which stays.
CallInst *readByOtherUnit(CallInst &Call);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IMAGES_READUNITSWITCH_H
