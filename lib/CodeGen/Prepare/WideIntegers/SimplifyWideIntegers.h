//===- SimplifyWideIntegers.h - Hard operations by simple ones --*- C++ -*-===//
//
// Division, conversions from and to floating point, bit counts and the like
// become additions, shifts, compares and selects, still on integers of 64 bits
// or more.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_WIDEINTEGERS_SIMPLIFYWIDEINTEGERS_H
#define KCLC_CODEGEN_PREPARE_WIDEINTEGERS_SIMPLIFYWIDEINTEGERS_H

namespace llvm {
class Function;
class Instruction;
class Type;

namespace KGPU {
/// Whether \p I reads or gives something of a type that \p Test finds.
bool concerns(const Instruction &I, bool (*Test)(const Type *));
/// An integer that takes several registers.
bool isWideInteger(const Type *T);
/// Whether \p I reads or gives wide integers, or vectors of them.
bool concernsWideIntegers(const Instruction &I);

bool simplifyWideOperations(Function &F);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_WIDEINTEGERS_SIMPLIFYWIDEINTEGERS_H
