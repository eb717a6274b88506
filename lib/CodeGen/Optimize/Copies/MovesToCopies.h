//===- MovesToCopies.h - Replace register moves with COPY -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_COPIES_MOVESTOCOPIES_H
#define KCLC_CODEGEN_OPTIMIZE_COPIES_MOVESTOCOPIES_H

namespace llvm {
class MachineFunction;
class MachineInstr;

namespace KGPU {

/// Replaces moves between registers with COPY, since the coalescer only handles
/// these.
bool replaceMovesWithCopies(MachineFunction &MF);
/// Makes \p MI a COPY of its first source, whatever it was before.
void turnIntoCopy(MachineInstr &MI);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_COPIES_MOVESTOCOPIES_H
