//===- NegatedSources.h - Amounts and sums that are subtracted --*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_NEGATEDSOURCES_H
#define KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_NEGATEDSOURCES_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Lets shifts and dot products negate a source themselves, where a subtraction
/// did it for them.
bool foldNegatedSources(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_NEGATEDSOURCES_H
