//===- MixedProducts.h - Half and full numbers in one product ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_MIXEDPRODUCTS_H
#define KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_MIXEDPRODUCTS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Lets arithmetic on floats read halves as they are. Needs SSA form, and
/// products that are fused with their sums.
bool foldMixedProducts(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_MIXEDPRODUCTS_H
