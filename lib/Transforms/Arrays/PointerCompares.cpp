//===- PointerCompares.cpp - Generic pointers beside numbers --------------===//

#include "Transforms/Arrays/PointerCompares.h"
#include "IR/AddressSpaces.h"
#include "Passes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class PointerCompares : public FunctionPass {
public:
  static inline char ID = 0;
  PointerCompares() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
  }
};
} // namespace

INITIALIZE_PASS(PointerCompares, "kgpu-pointer-compares",
                "Compare generic pointers with numbers", false, false)

FunctionPass *llvm::createPointerComparesPass() { return new PointerCompares; }

/// A null pointer is null in each memory, but only equality says no more.
static bool isNumber(const Value *V, const ICmpInst &Compare) {
  const auto *Expression = dyn_cast<ConstantExpr>(V);
  return Expression ? Expression->getOpcode() == Instruction::IntToPtr
                    : isa<ConstantPointerNull>(V) && Compare.isRelational();
}

static bool isMeant(const ICmpInst &Compare) {
  const Value *X = Compare.getOperand(0), *Y = Compare.getOperand(1);
  const auto *T = dyn_cast<PointerType>(X->getType());
  return T && T->getAddressSpace() == GENERIC_ADDR_SPACE &&
         (isNumber(X, Compare) || isNumber(Y, Compare));
}

bool PointerCompares::runOnFunction(Function &F) {
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(instructions(F))) {
    auto *Compare = dyn_cast<ICmpInst>(&I);
    if (!Compare || !isMeant(*Compare))
      continue;
    Value *X = Compare->getOperand(0), *Y = Compare->getOperand(1);
    IRBuilder<> B(Compare);
    Type *Number = F.getParent()->getDataLayout().getIntPtrType(X->getType());
    Compare->replaceAllUsesWith(B.CreateICmp(Compare->getPredicate(),
                                             B.CreatePtrToInt(X, Number),
                                             B.CreatePtrToInt(Y, Number)));
    Compare->eraseFromParent();
    Changed = true;
  }
  return Changed;
}
