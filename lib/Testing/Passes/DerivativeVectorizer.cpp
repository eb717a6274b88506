//===- DerivativeVectorizer.cpp - Derivatives of several numbers at once --===//
//
// Joins derivatives of two or three numbers.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Testing/Passes/TestingPasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

/// Calls of one function, in their order. Nobody has read a result yet.
using Group = SmallVector<CallInst *, 4>;

class DerivativeVectorizer : public FunctionPass {
public:
  static char ID;
  DerivativeVectorizer() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
  }
};

} // namespace

char DerivativeVectorizer::ID;
INITIALIZE_PASS(DerivativeVectorizer, "DerivativeVectorizer",
                "Vectorize derivatives", false, false)

static bool isDerivative(const Instruction &I) {
  switch (getIntrinsicID(I)) {
  case Intrinsic::kgpu_dsx:
  case Intrinsic::kgpu_dsxpp:
  case Intrinsic::kgpu_dsy:
  case Intrinsic::kgpu_dsypp:
    return true;
  default:
    return false;
  }
}

/// Puts one call in the place of the last of two or three.
static void join(ArrayRef<CallInst *> Calls) {
  IRBuilder<> B(Calls.back());
  Module *M = Calls[0]->getModule();
  SmallVector<Value *, 3> Numbers;
  for (CallInst *Call : Calls)
    Numbers.push_back(Call->getArgOperand(0));
  Value *All = B.CreateCall(
      getCreateMapDeclaration(M, Calls.size(), Calls[0]->getType()), Numbers);
  Value *Results = B.CreateCall(
      KGPU::getDeclaration(M, getIntrinsicID(*Calls[0]), All->getType()), All);
  for (unsigned I = 0; I != Calls.size(); ++I) {
    Calls[I]->replaceAllUsesWith(B.CreateExtractElement(Results, I));
    Calls[I]->eraseFromParent();
  }
}

/// Whether anything was joined. Four make two pairs.
static bool finish(Group &Calls) {
  const Group Done = std::exchange(Calls, {});
  if (Done.size() < 2)
    return false;
  const ArrayRef<CallInst *> All = Done;
  if (All.size() == 4) {
    join(All.take_front(2));
    join(All.drop_front(2));
  } else {
    join(All);
  }
  return true;
}

bool DerivativeVectorizer::runOnFunction(Function &F) {
  bool Changed = false;
  for (BasicBlock &BB : F) {
    MapVector<const Function *, Group> Groups;
    for (Instruction &I : make_early_inc_range(BB)) {
      const bool Joins = isDerivative(I);
      // A pixel that ends in between would be missing beside its neighbours.
      const auto *Other = dyn_cast<CallBase>(&I);
      const bool EndsAll = !Joins && Other && Other->isConvergent();
      for (auto &[Callee, Calls] : Groups)
        if (EndsAll || any_of(Calls, [&](CallInst *Call) {
              return is_contained(I.operands(), Call);
            }))
          Changed |= finish(Calls);
      if (!Joins || I.getType()->isVectorTy() || I.use_empty())
        continue;
      auto &Call = cast<CallInst>(I);
      Group &Calls = Groups[Call.getCalledFunction()];
      Calls.push_back(&Call);
      if (Calls.size() == 4)
        Changed |= finish(Calls);
    }
    for (auto &[Callee, Calls] : Groups)
      Changed |= finish(Calls);
  }
  return Changed;
}
