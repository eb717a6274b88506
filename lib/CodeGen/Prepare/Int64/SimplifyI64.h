//===- SimplifyI64.h - The harder 64-bit operations in simpler ones -------===//
//
// Division, conversions from and to floating point, bit counts and the like
// become additions, shifts, compares and selects, still on 64-bit integers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_INT64_SIMPLIFYI64_H
#define KCLC_CODEGEN_PREPARE_INT64_SIMPLIFYI64_H

namespace llvm {
class Function;
class Instruction;
class Type;

namespace KGPU {
/// Whether \p I reads or gives something of a type that \p Test finds.
bool concerns(const Instruction &I, bool (*Test)(const Type *));
/// Whether \p I reads or gives 64-bit integers, or vectors of them.
bool concernsI64(const Instruction &I);

bool simplifyI64Operations(Function &F);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_INT64_SIMPLIFYI64_H
