//===- PhysicalLiveness.h - Compute kill flags, dead flags and live-ins ---===//
//
// Computes the liveness of physical registers. LLVM's own flags can be wrong
// where a full register shares its storage with two half registers, and later
// passes rely on them: they delete dead instructions and encode last uses.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_PHYSICALLIVENESS_H
#define KCLC_CODEGEN_REGALLOC_PHYSICALLIVENESS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Computes the live-ins of all blocks of \p MF, and the kill and dead flags of
/// operands that are general, uniform or predicate registers. There must be no
/// virtual registers.
void computePhysicalLiveness(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_PHYSICALLIVENESS_H
