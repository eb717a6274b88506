//===- OpaqueOffsets.cpp - Steps that SROA must not follow ----------------===//
//
// A pointer into a private array may take one of two steps, again and again:
// "if (x & 1) p += 3; else p++;". To find out where it leads, SROA moves each
// step of a constant size to both pointers between which the last step chose,
// and copies the choice. With some steps that lets the array leave memory. With
// dozens nothing comes of it but code that grows with their cube.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Transforms/Arrays/ArrayPasses.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

/// Choices with steps between them that SROA may follow. Behind more of them an
/// array stays in memory, whatever its code looks like.
static constexpr unsigned MostChoices = 3;

/// The same without steps, as where pointers to records are sorted: each member
/// of one that is read behind them is a step of its own, and copies them all.
static constexpr unsigned MostCopies = 64;

namespace {
class HideOffsets : public FunctionPass {
public:
  static inline char ID = 0;
  HideOffsets() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
  }
};

class RestoreOffsets : public FunctionPass {
public:
  static inline char ID = 0;
  RestoreOffsets() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
  }
};

/// The pointers of a function that come from each other by too many choices.
class LongRows {
public:
  explicit LongRows(const Function &F);
  bool contain(const Value *Pointer) const { return Members.contains(Pointer); }

private:
  void follow(const Instruction &I);

  /// What has led to a pointer, or to the one that a variable holds.
  struct Way {
    /// How often a choice and a step have taken turns. Odd numbers end with a
    /// choice.
    unsigned Turns = 0;
    /// All choices, those twice that both of its pointers come from.
    unsigned Choices = 0;
  };
  DenseMap<const Value *, Way> FlowDiamond;
  DenseSet<const Value *> Members; ///< and variables that hold some
};
} // namespace

INITIALIZE_PASS(HideOffsets, "kgpu-hide-offsets", "Hide long rows of steps",
                false, false)
INITIALIZE_PASS(RestoreOffsets, "kgpu-restore-offsets",
                "Show long rows of steps", false, false)

FunctionPass *llvm::createHideOffsetsPass() { return new HideOffsets; }
FunctionPass *llvm::createRestoreOffsetsPass() { return new RestoreOffsets; }

static bool choosesPointer(const Instruction &I) {
  return isa<SelectInst>(I) && I.getType()->isPointerTy();
}

//===----------------------------------------------------------------------===//
// Rows of choices
//===----------------------------------------------------------------------===//

/// The variable that a store writes, else what \p I computes.
static const Value *getResult(const Instruction &I) {
  const auto *Store = dyn_cast<StoreInst>(&I);
  return Store ? getUnderlyingObject(Store->getPointerOperand()) : &I;
}

/// The pointers, or variables that hold one, of which \p I makes its own.
static SmallVector<const Value *, 4> getSources(const Instruction &I) {
  if (const auto *Store = dyn_cast<StoreInst>(&I)) {
    const Value *Stored = Store->getValueOperand();
    if (Stored->getType()->isPointerTy())
      return {Stored};
  } else if (I.getType()->isPointerTy()) {
    if (const auto *Choice = dyn_cast<SelectInst>(&I))
      return {Choice->getTrueValue(), Choice->getFalseValue()};
    if (isa<PHINode>(I))
      return {I.value_op_begin(), I.value_op_end()};
    if (const auto *Load = dyn_cast<LoadInst>(&I))
      return {getUnderlyingObject(Load->getPointerOperand())};
    if (isa<GetElementPtrInst, CastInst>(I))
      return {I.getOperand(0)};
  }
  return {};
}

void LongRows::follow(const Instruction &I) {
  const auto Sources = getSources(I);
  if (Sources.empty())
    return;
  const bool IsChoice = isa<SelectInst>(I);
  Way Own;
  for (const Value *Source : Sources) {
    const Way Before = FlowDiamond.lookup(Source);
    Own.Turns = std::max(Own.Turns, Before.Turns);
    Own.Choices = IsChoice ? SaturatingAdd(Own.Choices, Before.Choices)
                           : std::max(Own.Choices, Before.Choices);
  }
  if (IsChoice)
    Own.Choices = SaturatingAdd(Own.Choices, 1u);
  if (IsChoice ? Own.Turns % 2 == 0
               : isa<GetElementPtrInst>(I) && Own.Turns % 2)
    ++Own.Turns;
  FlowDiamond[getResult(I)] = Own;
}

LongRows::LongRows(const Function &F) {
  for (const Instruction &I : instructions(F))
    follow(I);
  for (const BasicBlock &Block : reverse(F))
    for (const Instruction &I : reverse(Block)) {
      const Value *Result = getResult(I);
      const Way Behind = FlowDiamond.lookup(Result);
      if (Behind.Turns > 2 * MostChoices || Behind.Choices > MostCopies)
        Members.insert(Result);
      if (!contain(Result))
        continue;
      const auto Sources = getSources(I);
      Members.insert(Sources.begin(), Sources.end());
    }
}

//===----------------------------------------------------------------------===//
// The passes
//===----------------------------------------------------------------------===//

bool HideOffsets::runOnFunction(Function &F) {
  const auto All = instructions(F);
  if (!hasNItemsOrMore(All.begin(), All.end(), MostChoices + 1, choosesPointer))
    return false;
  const LongRows Rows(F);
  DenseMap<const Value *, Instruction *> Hidden;
  for (Instruction &I : All) {
    auto *Step = dyn_cast<GetElementPtrInst>(&I);
    if (!Step || !Step->hasAllConstantIndices() || !Rows.contain(Step))
      continue;
    Use &Size = *Step->idx_begin();
    Instruction *&Number = Hidden[Size];
    // In front of all else, where the other pass finds it.
    if (!Number)
      Number = new FreezeInst(Size, "step", &F.getEntryBlock().front());
    Size = Number;
  }
  return !Hidden.empty();
}

bool RestoreOffsets::runOnFunction(Function &F) {
  bool Changed = false;
  const auto GetFirst = [&] {
    return dyn_cast<FreezeInst>(&F.getEntryBlock().front());
  };
  for (FreezeInst *Number = GetFirst();
       Number && isa<ConstantInt>(Number->getOperand(0)); Number = GetFirst()) {
    Number->replaceAllUsesWith(Number->getOperand(0));
    Number->eraseFromParent();
    Changed = true;
  }
  return Changed;
}
