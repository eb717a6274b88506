//===- ScaledResults.h - Results that are doubled or halved -----*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_SCALEDRESULTS_H
#define KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_SCALEDRESULTS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Lets arithmetic on floats double or halve its result itself. Behind mixed
/// products, which can't.
bool foldScaledResults(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_SCALEDRESULTS_H
