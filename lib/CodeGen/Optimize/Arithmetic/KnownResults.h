//===- KnownResults.h - Arithmetic with a known result ----------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_KNOWNRESULTS_H
#define KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_KNOWNRESULTS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Replaces arithmetic of shaders by its result where that is known or there
/// already. In 2,500 kernels it found one instruction, so that these do
/// without.
bool foldKnownResults(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_KNOWNRESULTS_H
