//===- SimplifyWideIntegers.h - Expand operations on wide integers --------===//
//
// Expands division, switches, conversions from and to floating point, bit
// counts and the like to simple operations such as additions, shifts,
// comparisons and selects, most of them still on wide integers. Divisions can
// become loops. EmulateWideIntegers.cpp expands the simple operations to 32-bit
// words.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_WIDEINTEGERS_SIMPLIFYWIDEINTEGERS_H
#define KCLC_CODEGEN_PREPARE_WIDEINTEGERS_SIMPLIFYWIDEINTEGERS_H

namespace llvm {
class Function;
class Instruction;
class Type;

namespace KGPU {
/// Whether the result or an operand of \p I has a type that \p Matches accepts.
bool hasValueOfType(const Instruction &I, bool (*Matches)(const Type *));
/// Whether \p T is an integer of 64 bits or more, which needs several
/// registers.
bool isWideInteger(const Type *T);
/// Whether the result or an operand of \p I is a wide integer or a vector of
/// them.
bool hasWideInteger(const Instruction &I);

bool simplifyWideOperations(Function &F);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_WIDEINTEGERS_SIMPLIFYWIDEINTEGERS_H
