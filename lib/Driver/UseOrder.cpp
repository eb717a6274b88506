//===- UseOrder.cpp - Sort use lists like the bitcode reader --------------===//

#include "Driver/UseOrder.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace {
class UseOrder {
public:
  void addUsesBy(User &U);
  void addUsesIn(Function &F);

private:
  void add(Use &U);
  bool isDefinedLater(const Use &U) const;

  SmallPtrSet<const Constant *, 16> Visited;
  SmallDenseMap<const BasicBlock *, unsigned, 32> BlockNumbers;
};
} // namespace

/// Moves \p U to the front of its use list, where the bitcode reader inserts
/// each use that it parses.
void UseOrder::add(Use &U) {
  auto *const C = dyn_cast<Constant>(U.get());
  // ConstantData belongs to the context, and no pass visits its users.
  if (C && isa<ConstantData>(C))
    return;
  if (C && !isa<GlobalValue>(C) && Visited.insert(C).second)
    addUsesBy(*C);
  U.set(U.get());
}

void UseOrder::addUsesBy(User &U) {
  for (Use &Operand : U.operands())
    add(Operand);
}

bool UseOrder::isDefinedLater(const Use &U) const {
  const auto *const Def = dyn_cast<Instruction>(U.get());
  if (!Def)
    return false;
  const auto *const User = cast<Instruction>(U.getUser());
  const BasicBlock *const Block = User->getParent();
  if (Def->getParent() == Block)
    return isa<PHINode>(User) && !Def->comesBefore(User);
  return BlockNumbers.lookup(Def->getParent()) > BlockNumbers.lookup(Block);
}

/// The reader replaces forward references when it has parsed the definition,
/// which reverses their order.
void UseOrder::addUsesIn(Function &F) {
  BlockNumbers.clear();
  for (const BasicBlock &B : F)
    BlockNumbers[&B] = BlockNumbers.size();
  SmallVector<Use *, 32> ForwardRefs, OtherUses;
  for (BasicBlock &B : F)
    for (Instruction &I : B)
      for (Use &U : I.operands())
        (isDefinedLater(U) ? ForwardRefs : OtherUses).push_back(&U);
  for (Use *U : reverse(ForwardRefs))
    add(*U);
  for (Use *U : OtherUses)
    add(*U);
}

void llvm::orderUses(Module &M) {
  for (GlobalValue &V : M.global_values())
    V.removeDeadConstantUsers();
  UseOrder Order;
  for (GlobalVariable &V : M.globals())
    Order.addUsesBy(V);
  for (Function &F : M)
    Order.addUsesIn(F);
}
