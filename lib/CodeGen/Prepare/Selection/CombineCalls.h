//===- CombineCalls.h - Simplify hints for consecutive registers ----------===//
//
// The arguments of a combine call should get consecutive registers. Drivers may
// pass modules with such calls. They are only hints, so they keep no value
// alive, and don't contain constants, which have no register, or induction
// variables, which would need a copy in each iteration.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_COMBINECALLS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_COMBINECALLS_H

namespace llvm {
class Function;
class Instruction;

namespace KGPU {

/// If \p I has no side effects and only combine calls use it, replaces it with
/// undef there, and returns true.
bool dropFromCombines(Instruction &I);

/// Removes constants and induction variables from combine calls, and splits
/// calls with more than four arguments.
bool makeCombinesStrict(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_COMBINECALLS_H
