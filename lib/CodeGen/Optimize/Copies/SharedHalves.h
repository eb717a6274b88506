//===- SharedHalves.h - Half registers inside full ones ---------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_COPIES_SHAREDHALVES_H
#define KCLC_CODEGEN_OPTIMIZE_COPIES_SHAREDHALVES_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Marks what only takes one half of a full register, so that the allocator can
/// leave it there. For shaders whose registers share one pool, where
/// enable-full-half-aliasing asks for it.
bool markSharedHalves(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_COPIES_SHAREDHALVES_H
