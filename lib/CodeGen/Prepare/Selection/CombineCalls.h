//===- CombineCalls.h - Simplify hints for consecutive registers ----------===//
//
// A call of llvm.kgpu.fcombine or llvm.kgpu.icombine is a hint that its
// arguments should get consecutive registers. It has no other effect, but
// counts as a use of its arguments. The functions below make these hints free:
// they replace arguments that are dead otherwise with undef, and remove
// constants, which have no register, and PHI nodes that would need a copy in
// each iteration.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_COMBINECALLS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_COMBINECALLS_H

namespace llvm {
class Function;
class Instruction;

namespace KGPU {

/// If \p I has no side effects, and its only users are combine calls, replaces
/// it with undef in these calls and returns true: \p I is dead then.
bool dropFromCombines(Instruction &I);

/// Removes constants and such PHI nodes from combine calls, and splits calls
/// with more than four arguments.
bool makeCombinesStrict(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_COMBINECALLS_H
