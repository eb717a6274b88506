//===- CombineChanges.h - Instructions are combined once --------*- C++ -*-===//
//
// Instruction combining runs again behind each pass that may leave something to
// it, and spends nearly all its time on instructions that are as it left them.
// Here it starts with the others alone. What may become simpler with them, it
// looks at by itself.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_COMBINECHANGES_H
#define KCLC_TRANSFORMS_SCALAR_COMBINECHANGES_H

#include "llvm/ADT/DenseSet.h"

namespace llvm {
class Function;
class FunctionPass;
class Instruction;

/// One round: the next run finds what it leaves over.
FunctionPass *createCombineChangesPass();

/// The instructions of a request that have been combined. Instruction combining
/// first makes a list of what it will look at, and asks here while it does.
class CombinedInstructions {
public:
  static CombinedInstructions &of(const Instruction &I);

  void startList(const Function &F);
  void endList() { IsListing = false; }
  /// Whether the function had an instruction like \p I when it was combined.
  bool mayLeaveOut(const Instruction &I) const { return IsListing && has(I); }
  /// Takes in what is left of \p F.
  void add(const Function &F);

private:
  bool has(const Instruction &I) const;

  bool IsListing = false;
  bool HasAliasScopes = false;
  uint64_t Name = 0; ///< of the function, as a number
  DenseSet<uint64_t> Forms;
};

} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_COMBINECHANGES_H
