//===- StrengthReduction.h - Strength reduction before selection ----------===//
//
// Divisions by constants become multiplications, multiplications of narrow
// numbers take the short multipliers, and floating-point divisions become
// products with a reciprocal. Vectors must be scalars by now.
//
//   %m = mul (zext i16 %h), 1000      %m = call @llvm.kgpu.umul16(%h, 1000)
//   %q = fdiv 1.0, %x             =>  %q = call @llvm.kgpu.rcp(%x)
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_STRENGTHREDUCTION_H
#define KCLC_CODEGEN_PREPARE_SELECTION_STRENGTHREDUCTION_H

namespace llvm {
class FunctionPass;

/// Options and logs call the pass KGPUOptimize.
FunctionPass *createKGPUOptimizePass();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_STRENGTHREDUCTION_H
