//===- CombineCalls.cpp - Simplify hints for consecutive registers --------===//

#include "CodeGen/Prepare/Selection/CombineCalls.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

static cl::opt<bool>
    RemoveCombined("enable-combine-aware-dce", cl::Hidden, cl::init(true),
                   cl::desc("Enable combine-aware dead code elimination"));
static cl::opt<bool> StrictCombines(
    "enable-strict-combine", cl::Hidden, cl::init(true),
    cl::desc("Make combine intrinsics have only instruction operands"));

static constexpr unsigned MaxComponents = 4;

static bool isCombineCall(const User *U) {
  const auto *Call = dyn_cast<CallInst>(U);
  return Call && KGPU::isCombine(KGPU::getIntrinsicID(*Call));
}

bool KGPU::dropFromCombines(Instruction &I) {
  if (!RemoveCombined || I.use_empty() || !all_of(I.users(), isCombineCall) ||
      !wouldInstructionBeTriviallyDead(&I))
    return false;
  I.replaceAllUsesWith(UndefValue::get(I.getType()));
  return true;
}

/// Whether \p V is a PHI node whose only user besides combine calls computes
/// its next value. Both can share a register, unless a vector requires another
/// one for \p V.
static bool isCarried(const Value *V) {
  const auto *Phi = dyn_cast<PHINode>(V);
  const User *Step = nullptr;
  for (const User *U : V->users()) {
    if (isCombineCall(U))
      continue;
    if (Step)
      return false;
    Step = U;
  }
  return Phi && Step && Step->hasOneUse() &&
         is_contained(Phi->incoming_values(), Step);
}

/// Returns the arguments of \p Combine without those that it shouldn't have, in
/// groups of up to four. Returns false if nothing changes.
static bool splitArguments(const CallInst &Combine,
                           SmallVectorImpl<SmallVector<Value *, 4>> &Runs) {
  bool Changed = false;
  Runs.emplace_back();
  for (Value *V : Combine.args()) {
    const bool IsDropped = isa<Constant>(V) || isCarried(V);
    if (IsDropped || Runs.back().size() == MaxComponents) {
      Changed = true;
      Runs.emplace_back();
    }
    if (!IsDropped)
      Runs.back().push_back(V);
  }
  return Changed;
}

/// Returns the position after the last definition in \p Run, or that of
/// \p Combine if one is a PHI node or in another block.
static Instruction *getInsertionPoint(ArrayRef<Value *> Run,
                                      CallInst &Combine) {
  Instruction *Last = nullptr;
  for (Value *V : Run) {
    auto *I = dyn_cast<Instruction>(V);
    if (!I)
      continue;
    if (isa<PHINode>(I) || I->getParent() != Combine.getParent())
      return &Combine;
    if (!Last || Last->comesBefore(I))
      Last = I;
  }
  return Last ? Last->getNextNode() : &Combine;
}

bool KGPU::makeCombinesStrict(Function &F) {
  if (!RemoveCombined || !StrictCombines)
    return false;
  SmallVector<CallInst *, 16> Calls;
  for (Instruction &I : instructions(F))
    if (isCombineCall(&I))
      Calls.push_back(cast<CallInst>(&I));
  bool Changed = false;
  for (CallInst *Combine : Calls) {
    SmallVector<SmallVector<Value *, 4>, 4> Runs;
    if (!splitArguments(*Combine, Runs))
      continue;
    for (ArrayRef<Value *> Run : Runs) {
      if (Run.size() < 2)
        continue;
      CallInst *Call = CallInst::Create(
          getCombineDeclaration(F.getParent(), Run.size(), Run[0]->getType()),
          Run, "", getInsertionPoint(Run, *Combine));
      Call->copyMetadata(*Combine);
    }
    Combine->eraseFromParent();
    Changed = true;
  }
  if (Changed)
    for (BasicBlock &Block : F)
      DeleteDeadPHIs(&Block);
  return Changed;
}
