//===- VectorInstructions.h - The lanes of a vector instruction -*- C++ -*-===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_VECTORINSTRUCTIONS_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_VECTORINSTRUCTIONS_H

namespace llvm {
class MachineInstr;

namespace KGPU {
/// Replaces \p MI, which does the same on up to four registers each, by real
/// instructions. All lanes read what was there before \p MI, whichever
/// registers they have been given. What can be one word, later passes join.
void lowerVectorInstr(MachineInstr &MI);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_VECTORINSTRUCTIONS_H
