//===- NextIteration.h - Software pipelining: the next iteration early ----===//

#ifndef KCLC_CODEGEN_SCHEDULE_NEXTITERATION_H
#define KCLC_CODEGEN_SCHEDULE_NEXTITERATION_H

namespace llvm {
class MachineLoop;

namespace KGPU {
/// Moves arithmetic with which each iteration of \p Loop begins to the end of
/// the iteration before, where that saves time. Needs SSA form.
bool startNextIteration(const MachineLoop &Loop);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_NEXTITERATION_H
