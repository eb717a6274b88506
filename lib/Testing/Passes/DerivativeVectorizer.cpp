//===- DerivativeVectorizer.cpp - Vectorise derivatives of scalars --------===//
//
// Replaces two or three calls of the same derivative intrinsic in a basic block
// with one for a vector:
//
//   %a = dsx(%x)         %v = dsx(<%x, %y>)
//   %b = dsx(%y)    =>   %a = extractelement %v, 0
//                        %b = extractelement %v, 1
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Support/CFGAnalyses.h"
#include "Testing/Passes/TestingPasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

/// Calls of one intrinsic in their order, whose results have no use so far.
using Group = SmallVector<CallInst *, 4>;

class DerivativeVectorizer : public FunctionPass {
public:
  static char ID;
  DerivativeVectorizer() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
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

/// Replaces two or three calls with a vector one, before the last of them.
static void vectorize(ArrayRef<CallInst *> Calls) {
  IRBuilder<> B(Calls.back());
  Module *M = Calls[0]->getModule();
  SmallVector<Value *, 3> Scalars;
  for (CallInst *Call : Calls)
    Scalars.push_back(Call->getArgOperand(0));
  Value *All = B.CreateCall(
      getCreateMapDeclaration(M, Calls.size(), Calls[0]->getType()), Scalars);
  Value *Results = B.CreateCall(
      KGPU::getDeclaration(M, getIntrinsicID(*Calls[0]), All->getType()), All);
  for (unsigned I = 0; I != Calls.size(); ++I) {
    Calls[I]->replaceAllUsesWith(B.CreateExtractElement(Results, I));
    Calls[I]->eraseFromParent();
  }
}

/// Vectorises the group and clears it. Four calls become two pairs. Returns
/// false if there are less than two.
static bool finish(Group &Calls) {
  const Group Done = std::exchange(Calls, {});
  if (Done.size() < 2)
    return false;
  const ArrayRef<CallInst *> All = Done;
  if (All.size() == 4) {
    vectorize(All.take_front(2));
    vectorize(All.drop_front(2));
  } else {
    vectorize(All);
  }
  return true;
}

bool DerivativeVectorizer::runOnFunction(Function &F) {
  bool Changed = false;
  for (BasicBlock &BB : F) {
    MapVector<const Function *, Group> Groups;
    for (Instruction &I : make_early_inc_range(BB)) {
      const bool IsCandidate = isDerivative(I);
      // A derivative needs all pixels of its quad, but a convergent call may
      // end some.
      const auto *Other = dyn_cast<CallBase>(&I);
      const bool EndsAll = !IsCandidate && Other && Other->isConvergent();
      for (auto &[Callee, Calls] : Groups)
        if (EndsAll || any_of(Calls, [&](CallInst *Call) {
              return is_contained(I.operands(), Call);
            }))
          Changed |= finish(Calls);
      if (!IsCandidate || I.getType()->isVectorTy() || I.use_empty())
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
