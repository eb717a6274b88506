//===- LoneAccesses.cpp - Nothing to join with in memory ------------------===//

#include "Analysis/LoneAccesses.h"
#include "Analysis/SumForms.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

/// What kind of access starts or ends where: the variable and the constant
/// part.
using Place = std::tuple<uint64_t, uint64_t, uint64_t>;

// Adds the lone accesses of BB to the set. This takes two passes, since a neighbour may come later
// in the block. The caller has to add BB to the forms first.
static void findLoneAccesses(const BasicBlock &BB, SumForms &Forms,
                             DenseSet<const Instruction *> &Lone) {
  const DataLayout &Layout = BB.getModule()->getDataLayout();
  struct Access {
    const Instruction *I;
    Place Start, End;
  };
  SmallVector<Access, 16> Accesses;
  DenseSet<Place> Starts, Ends;
  for (const Instruction &I : BB) {
    const Value *Pointer = getLoadStorePointerOperand(&I);
    if (!Pointer)
      continue;
    const bool IsStore = isa<StoreInst>(I);
    const uint64_t Size =
        Layout.getTypeStoreSize((IsStore ? I.getOperand(0) : &I)->getType());
    // Keeps loads apart from stores and sizes apart from each other: a load of 4 bytes gives 8, a
    // store of 4 bytes 9.
    const uint64_t Kind = 2 * Size + IsStore;
    const SumForm Address = Forms.get(*Pointer);
    // Two loads of 4 bytes with the same variable part and the constants 8 and 12 are neighbours:
    // the first ends at 12, where the second starts, so neither is lone.
    const Place Start(Kind, Address.Variable, Address.Constant),
        End(Kind, Address.Variable, Address.Constant + Size);
    Accesses.push_back({&I, Start, End});
    Starts.insert(Start);
    Ends.insert(End);
  }
  // Only touching ends count: two equal accesses to one address don't make each other neighbours.
  for (const Access &A : Accesses)
    if (!Ends.contains(A.Start) && !Starts.contains(A.End))
      Lone.insert(A.I);
}

DenseSet<const Instruction *> KGPU::findLoneAccesses(const Function &F) {
  SumForms Forms(F.getParent()->getDataLayout());
  DenseSet<const Instruction *> Lone;
  // This order reaches a block after those that dominate it, and leaves out blocks that the entry
  // doesn't lead to.
  for (const BasicBlock *BB : ReversePostOrderTraversal<const Function *>(&F)) {
    Forms.add(*BB);
    ::findLoneAccesses(*BB, Forms, Lone);
  }
  return Lone;
}
