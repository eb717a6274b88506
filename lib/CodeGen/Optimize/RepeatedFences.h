//===- RepeatedFences.h - Fences right behind their like --------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_REPEATEDFENCES_H
#define KCLC_CODEGEN_OPTIMIZE_REPEATEDFENCES_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Joins fences of the same memory with nothing but fences in between.
bool joinFences(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_REPEATEDFENCES_H
