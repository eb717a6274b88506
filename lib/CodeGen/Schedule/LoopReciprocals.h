//===- LoopReciprocals.h - Reciprocals that all rounds share ----*- C++ -*-===//

#ifndef KCLC_CODEGEN_SCHEDULE_LOOPRECIPROCALS_H
#define KCLC_CODEGEN_SCHEDULE_LOOPRECIPROCALS_H

namespace llvm {
class MachineLoop;

namespace KGPU {
/// Takes the reciprocals of numbers that stay the same in front of \p Loop, as
/// far as there are registers to keep them. Needs SSA form, and a loop without
/// calls.
bool keepReciprocals(const MachineLoop &Loop);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_LOOPRECIPROCALS_H
