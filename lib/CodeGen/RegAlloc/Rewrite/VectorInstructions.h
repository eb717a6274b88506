//===- VectorInstructions.h - Lower vector instructions ---------*- C++ -*-===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_VECTORINSTRUCTIONS_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_VECTORINSTRUCTIONS_H

namespace llvm {
class MachineInstr;

namespace KGPU {
/// Replaces \p MI, which has the same opcode for up to four elements, with one
/// instruction for each. All elements read the registers as they were before
/// \p MI. Later passes merge the instructions if possible.
void lowerVectorInstr(MachineInstr &MI);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_VECTORINSTRUCTIONS_H
