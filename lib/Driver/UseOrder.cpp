//===- UseOrder.cpp - One order of uses for one program -------------------===//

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

  SmallPtrSet<const Constant *, 16> Known;
  SmallDenseMap<const BasicBlock *, unsigned, 32> Places;
};
} // namespace

/// The reader adds uses as it meets them, each as the first of its list.
void UseOrder::add(Use &U) {
  auto *const C = dyn_cast<Constant>(U.get());
  // Nobody looks at the users of simple constants, which modules share.
  if (C && isa<ConstantData>(C))
    return;
  if (C && !isa<GlobalValue>(C) && Known.insert(C).second)
    addUsesBy(*C);
  U.set(U.get());
}

void UseOrder::addUsesBy(User &U) {
  for (Use &Operand : U.operands())
    add(Operand);
}

bool UseOrder::isDefinedLater(const Use &U) const {
  const auto *const Definition = dyn_cast<Instruction>(U.get());
  if (!Definition)
    return false;
  const auto *const User = cast<Instruction>(U.getUser());
  const BasicBlock *const Block = User->getParent();
  if (Definition->getParent() == Block)
    return isa<PHINode>(User) && !Definition->comesBefore(User);
  return Places.lookup(Definition->getParent()) > Places.lookup(Block);
}

/// Until a value is defined, the reader keeps its uses in a list of their own,
/// which it then turns round.
void UseOrder::addUsesIn(Function &F) {
  Places.clear();
  for (const BasicBlock &B : F)
    Places[&B] = Places.size();
  SmallVector<Use *, 32> Early, Others;
  for (BasicBlock &B : F)
    for (Instruction &I : B)
      for (Use &U : I.operands())
        (isDefinedLater(U) ? Early : Others).push_back(&U);
  for (Use *U : reverse(Early))
    add(*U);
  for (Use *U : Others)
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
