//===- BranchFiller.h - Work for the cycles before a branch (hoisting) ----===//

#ifndef KCLC_CODEGEN_SCHEDULE_BRANCHFILLER_H
#define KCLC_CODEGEN_SCHEDULE_BRANCHFILLER_H

namespace llvm {
class FunctionPass;
class MachineBasicBlock;
class MachineInstr;
class MachineLoop;

/// Moves arithmetic from behind a branch in front of it, where the schedulers
/// have too little to do. Needs SSA form.
FunctionPass *createBranchFillerPass();

namespace KGPU {
/// Whether the instruction gives each lane a number, which depends on nothing
/// but its operands.
bool readsOnlyRegisters(const MachineInstr &MI);
/// Whether each lane has results of its own, in registers that need no
/// neighbours.
bool definesLaneRegisters(const MachineInstr &MI);
/// Whether the instruction may run for nothing: it gives each lane a number of
/// its own, and does nothing else.
bool isSpeculatable(const MachineInstr &MI);
bool hasCall(const MachineBasicBlock &Block);
bool hasCall(const MachineLoop &Loop);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_BRANCHFILLER_H
