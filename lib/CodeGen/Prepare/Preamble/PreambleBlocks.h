//===- PreambleBlocks.h - Emit the blocks of a preamble ---------*- C++ -*-===//
//
// One lane of a dispatch executes the preamble before the body starts. Slow
// instructions, which would prevent the preamble from running ahead of the
// first wave, can follow it in a locked block. The wave that acquires the lock
// first executes that block, while the others wait:
//
//   head:      begin; br (one lane), preamble, lock
//   preamble:  store results, done = 0
//   lock:      acquire; br (done == 0), choice, unlock
//   choice:    br (one lane), locked, unlock
//   locked:    store results, done = 1
//   unlock:    release
//   body:      read results
//
// At `begin`, all waves but the first jump to `lock`. Without a locked block,
// `body` follows the preamble.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEBLOCKS_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEBLOCKS_H

#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"

namespace llvm {
class Function;
class GlobalVariable;
class IRBuilderBase;
class Instruction;
class Type;
class Value;

namespace KGPU {

/// Instructions that one lane executes.
struct PreambleWork {
  SetVector<Instruction *> All; ///< Operands precede their users.
  /// The instructions whose results the body uses: it reads them from constant
  /// registers.
  SmallPtrSet<Instruction *, 16> Results;
};

/// Clones \p Unlocked into a new preamble of \p Kernel. Unless \p Locked is
/// empty, clones it into a locked block after the preamble. Erases \p ToErase,
/// in which users precede their operands, from the body.
void buildPreamble(Function &Kernel, const PreambleWork &Unlocked,
                   const PreambleWork &Locked,
                   const SetVector<Instruction *> &ToErase);

/// Reads a result of type \p T from the constant registers \p Words, to which a
/// preamble has stored it.
Value *readResult(ArrayRef<GlobalVariable *> Words, Type &T, IRBuilderBase &B);

/// Sinks instructions from `head`, to which passes have moved them, below the
/// preamble of \p F: all waves but the first skip the end of `head`.
bool clearPreambleHead(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEBLOCKS_H
