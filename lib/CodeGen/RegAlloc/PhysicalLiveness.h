//===- PhysicalLiveness.h - Which physical registers live where -*- C++ -*-===//
//
// What comes behind allocation deletes instructions whose results are dead and
// encodes last uses, so both have to be true, also where a full register shares
// its storage with two half ones.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_PHYSICALLIVENESS_H
#define KCLC_CODEGEN_REGALLOC_PHYSICALLIVENESS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Computes the registers that are live into each block of \p MF, which has no
/// virtual ones any more, and marks last uses and dead definitions.
void computePhysicalLiveness(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_PHYSICALLIVENESS_H
