//===- PHITranslation.cpp - Translate addresses only to dominating ones ---===//
//
// If `j` is `i` on one path, memory dependence analysis continues its search
// for w[j] there with the address of w[i]. It takes any GEP of the function for
// that, and BasicAA assumes the conditions of this GEP:
//
//   if (first) {
//     w[0] = 1;
//     j = i;
//   }
//   out[0] = w[j];
//   ...
//   if (i != 0)
//     out[1] = w[i];
//
// With the last w[i], which can't be w[0], it would skip the store. Here,
// another GEP has to dominate the path.
//
//===----------------------------------------------------------------------===//

#include "llvm/Analysis/PHITransAddr.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instruction.h"

using namespace llvm;

#define TRANSLATE                                                              \
  "_ZN4llvm12PHITransAddr17PHITranslateValueEPNS_10BasicBlockES2_"             \
  "PKNS_13DominatorTreeEb"

bool translate(PHITransAddr &Address, BasicBlock *Block, BasicBlock *Pred,
               const DominatorTree *Tree,
               bool MustDominate) __asm__("__real_" TRANSLATE);
bool translateToDominating(PHITransAddr &Address, BasicBlock *Block,
                           BasicBlock *Pred, const DominatorTree *Tree,
                           bool MustDominate) __asm__("__wrap_" TRANSLATE);

/// Whether \p Address would become an instruction that \p Pred may not have
/// executed.
static bool leavesPath(const PHITransAddr &Address, BasicBlock *Block,
                       BasicBlock *Pred, const DominatorTree *Tree) {
  PHITransAddr Translated = Address;
  if (translate(Translated, Block, Pred, Tree, /*MustDominate=*/false))
    return false;
  const auto *Found = dyn_cast<Instruction>(Translated.getAddr());
  return Found && Found != Address.getAddr() &&
         !Tree->dominates(Found->getParent(), Pred);
}

bool translateToDominating(PHITransAddr &Address, BasicBlock *Block,
                           BasicBlock *Pred, const DominatorTree *Tree,
                           bool MustDominate) {
  return translate(Address, Block, Pred, Tree,
                   MustDominate || leavesPath(Address, Block, Pred, Tree));
}
