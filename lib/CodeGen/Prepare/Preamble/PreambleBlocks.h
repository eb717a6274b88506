//===- PreambleBlocks.h - Emit the blocks of a preamble ---------*- C++ -*-===//
//
// One lane of a dispatch executes the preamble before the body starts.
// Instructions that would delay the preamble can follow it in a locked block,
// which the first wave executes while the other waves wait for the lock:
//
//   head:      only the first wave: br (one lane), preamble, lock
//   preamble:  store results, done = 0
//   lock:      acquire; br (done == 0), choice, unlock
//   choice:    br (one lane), locked, unlock
//   locked:    store results, done = 1
//   unlock:    release
//   body:      read results
//
// Without a locked block, `body` follows directly.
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

/// Clones \p Unlocked into a new preamble of \p Kernel and \p Locked, unless it
/// is empty, into a locked block after it. Erases \p ToErase, in which users
/// precede their operands, from the body.
void buildPreamble(Function &Kernel, const PreambleWork &Unlocked,
                   const PreambleWork &Locked,
                   const SetVector<Instruction *> &ToErase);

/// Reads a result of type \p T from the constant registers \p Words, to which a
/// preamble has stored it.
Value *readResult(ArrayRef<GlobalVariable *> Words, Type &T, IRBuilderBase &B);

/// Sinks instructions that passes have moved to the block before the preamble
/// of \p F: only the first wave executes the end of that block.
bool clearPreambleHead(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEBLOCKS_H
