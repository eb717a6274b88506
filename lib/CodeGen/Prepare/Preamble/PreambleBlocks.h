//===- PreambleBlocks.h - The code in front of a kernel's body --*- C++ -*-===//
//
// One lane of a dispatch runs the preamble before all others start. What would
// delay it can follow behind it, in the middle of the program: there the first
// wave does the work while the others are locked out.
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

/// What runs once.
struct PreambleWork {
  SetVector<Instruction *> All; ///< operands first
  /// Those that the body reads, from constant registers.
  SmallPtrSet<Instruction *, 16> Results;
};

/// Copies \p Early into a preamble and \p Locked, if there is any, behind it.
/// The body of \p Kernel loses \p Leaving, in which users come first.
void buildPreamble(Function &Kernel, const PreambleWork &Early,
                   const PreambleWork &Locked,
                   const SetVector<Instruction *> &Leaving);

/// What a preamble has left in the registers that \p Words stand for, as a
/// value of type \p T.
Value *readResult(ArrayRef<GlobalVariable *> Words, Type &T, IRBuilderBase &B);

/// Takes out of the block that leads to the preamble of \p F what passes have
/// moved there: only the first wave runs the end of it.
bool clearPreambleHead(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEBLOCKS_H
