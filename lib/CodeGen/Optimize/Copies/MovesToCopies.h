//===- MovesToCopies.h - Moves that LLVM knows ------------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_COPIES_MOVESTOCOPIES_H
#define KCLC_CODEGEN_OPTIMIZE_COPIES_MOVESTOCOPIES_H

namespace llvm {
class MachineFunction;
class MachineInstr;

namespace KGPU {

/// Turns moves between registers into COPY. The coalescer joins the registers
/// of these, and knows no others.
bool usePlainCopies(MachineFunction &MF);
/// For an instruction that only moves its first source into its result.
void turnIntoCopy(MachineInstr &MI);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_COPIES_MOVESTOCOPIES_H
