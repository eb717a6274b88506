//===- UseReplacement.h - Replacing values in our passes --------*- C++ -*-===//
//
// A combine call (KGPU::isCombine) asks for its operands to lie in neighbouring
// registers. A value that takes the place of an operand was not chosen for that
// group, so until selection is prepared it does not join it: the operand
// becomes undefined, which leaves its register free.
//
// Calls that rebuild a vector from scalars need whatever their operands become.
// The passes that make them mark them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_USEREPLACEMENT_H
#define KCLC_IR_REWRITE_USEREPLACEMENT_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class Instruction;
class Module;
class Value;

namespace KGPU {

/// Value::replaceAllUsesWith() with the rule above. Passes that know combine
/// calls use it in place of the stock operation.
void replaceAllUsesWith(Value &Old, Value &New);

/// Erases instructions that only use each other, maybe in a circle. False if
/// there are none.
bool eraseAll(ArrayRef<Instruction *> Dead);

/// From now on combine operands are replaced like all others.
void markSelectionPrepared(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_USEREPLACEMENT_H
