//===- BranchFiller.h - Hoist arithmetic into idle slots before branches --===//

#ifndef KCLC_CODEGEN_SCHEDULE_BRANCHFILLER_H
#define KCLC_CODEGEN_SCHEDULE_BRANCHFILLER_H

namespace llvm {
class FunctionPass;
class MachineBasicBlock;
class MachineInstr;
class MachineLoop;

/// Hoists arithmetic above branches that would wait for their condition. Needs
/// SSA form.
FunctionPass *createBranchFillerPass();

namespace KGPU {
/// Whether \p MI is arithmetic whose result only depends on its operands. The
/// registers that it reads are constant or virtual ones with a single value.
/// Even in SSA form, WRITE_REG can change a register (RedefinedRegisters.h).
bool readsOnlyRegisters(const MachineInstr &MI);
/// Whether \p MI only defines per-lane registers that need neither a certain
/// physical register nor consecutive ones.
bool definesLaneRegisters(const MachineInstr &MI);
/// Whether both hold for \p MI, so that it can be speculated.
bool isSpeculatable(const MachineInstr &MI);
bool hasCall(const MachineBasicBlock &Block);
bool hasCall(const MachineLoop &Loop);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_BRANCHFILLER_H
