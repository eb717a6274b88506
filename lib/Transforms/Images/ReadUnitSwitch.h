//===- ReadUnitSwitch.h - Switch texel reads to the other unit --*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_IMAGES_READUNITSWITCH_H
#define KCLC_TRANSFORMS_IMAGES_READUNITSWITCH_H

namespace llvm {
class CallInst;

namespace KGPU {

/// Creates the read \p Call for the other unit: the texture unit executes
/// llvm.kgpu.isample, the memory unit llvm.kgpu.load.uav. Both refer to the
/// image by the same slot. The new call is inserted before \p Call, which isn't
/// changed.
CallInst *readByOtherUnit(CallInst &Call);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IMAGES_READUNITSWITCH_H
