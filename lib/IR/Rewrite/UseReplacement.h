//===- UseReplacement.h - Replace and erase values --------------*- C++ -*-===//
//
// The operands of a combine call (KGPU::isCombine) should get consecutive
// registers. That was decided for the original operands, not for their
// replacements. So until the module is prepared for instruction selection,
// replaceAllUsesWith() sets such an operand to undef, which frees its register.
//
// Some combine calls need their operands in any case: those with the metadata
// "preserve".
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

/// The replacement for Value::replaceAllUsesWith() in passes that may encounter
/// combine calls.
void replaceAllUsesWith(Value &Old, Value &New);

/// Erases instructions that are only used by each other, even in a cycle.
/// Returns false if \p Dead is empty.
bool eraseAll(ArrayRef<Instruction *> Dead);

/// From now on operands of combine calls are replaced like all others.
void markSelectionPrepared(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_USEREPLACEMENT_H
