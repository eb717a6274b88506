//===- NextIteration.h - Software pipelining of loop headers ----*- C++ -*-===//

#ifndef KCLC_CODEGEN_SCHEDULE_NEXTITERATION_H
#define KCLC_CODEGEN_SCHEDULE_NEXTITERATION_H

namespace llvm {
class MachineLoop;

namespace KGPU {
/// Moves arithmetic from the header of \p Loop to the end of the previous
/// iteration, if that is profitable. Needs SSA form.
bool pipelineHeader(const MachineLoop &Loop);
} // namespace KGPU

} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_NEXTITERATION_H
