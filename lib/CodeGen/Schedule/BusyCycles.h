//===- BusyCycles.h - How long a block keeps other waves waiting *- C++ -*-===//
//
// Arithmetic that waits for arithmetic wastes cycles, unless there is something
// else to do. What follows a fetch can't fill the cycles before it, while what
// comes first may as well come later.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_BUSYCYCLES_H
#define KCLC_CODEGEN_SCHEDULE_BUSYCYCLES_H

namespace llvm {
class MachineBasicBlock;

namespace KGPU {

/// The cycles that \p Block takes beside its waits for slow units, in the best
/// order that can be hoped for. Needs SSA form.
unsigned estimateBusyCycles(const MachineBasicBlock &Block);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_BUSYCYCLES_H
