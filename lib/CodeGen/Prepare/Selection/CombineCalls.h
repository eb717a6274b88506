//===- CombineCalls.h - What combine calls may keep -------------*- C++ -*-===//
//
// A driver's module may ask for neighbouring registers by combine calls of its
// own. They wish for something, but need nothing: a value that only they take
// is dead, and what has no register, or a better place, leaves them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_COMBINECALLS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_COMBINECALLS_H

namespace llvm {
class Function;
class Instruction;

namespace KGPU {

/// Takes \p I out of all combine calls if they are the only ones to use it and
/// it does nothing else. It has no uses then.
bool dropFromCombines(Instruction &I);

/// Lets combine calls take instructions only, at most four.
bool makeCombinesStrict(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_COMBINECALLS_H
