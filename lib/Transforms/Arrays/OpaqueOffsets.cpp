//===- OpaqueOffsets.cpp - Hide long chains of offsets from SROA ----------===//
//
// A program can advance a pointer into a private array by one of several
// offsets, again and again: "if (x & 1) p += 3; else p++;". That becomes a
// chain of selects and GEPs with constant indexes. SROA replaces each GEP of a
// select with a select of two GEPs, one for each operand. In short chains, that
// allows it to promote the array to registers. With dozens of selects, it only
// makes the code much larger.
//
// Two passes prevent that. HideOffsets runs before SROA, and replaces the first
// index of each GEP in a long chain with a freeze instruction, since SROA only
// changes GEPs with constant indexes. RestoreOffsets runs after SROA, and
// restores the constants.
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

/// The number of selects with offsets between them that SROA may speculate.
/// After more of them, an array remains in memory in any case.
static constexpr unsigned MaxSelects = 3;

/// The same for selects without offsets between them, such as in code that
/// sorts pointers to structures. Each access to a member adds an offset after
/// them, which duplicates all of them.
static constexpr unsigned MaxDuplicates = 64;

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

/// The pointers of a function that are derived through too many selects.
class LongChains {
public:
  explicit LongChains(const Function &F);
  bool contain(const Value *Pointer) const { return Members.contains(Pointer); }

private:
  void visit(const Instruction &I);

  /// The instructions that a pointer is derived through, or the pointer that a
  /// variable contains.
  struct Chain {
    /// How often selects and offsets alternate. Odd if the last one is a
    /// select.
    unsigned Alternations = 0;
    /// All selects. Those that both operands of a later select are derived
    /// through are included twice.
    unsigned Selects = 0;
  };
  DenseMap<const Value *, Chain> Chains;
  /// Includes variables that contain such pointers.
  DenseSet<const Value *> Members;
};
} // namespace

INITIALIZE_PASS(HideOffsets, "kgpu-hide-offsets",
                "Hide long chains of offsets from SROA", false, false)
INITIALIZE_PASS(RestoreOffsets, "kgpu-restore-offsets",
                "Restore hidden offsets", false, false)

FunctionPass *llvm::createHideOffsetsPass() { return new HideOffsets; }
FunctionPass *llvm::createRestoreOffsetsPass() { return new RestoreOffsets; }

static bool isPointerSelect(const Instruction &I) {
  return isa<SelectInst>(I) && I.getType()->isPointerTy();
}

//===----------------------------------------------------------------------===//
// Chains of selects
//===----------------------------------------------------------------------===//

/// The variable that \p I stores to, or else \p I itself.
static const Value *getResult(const Instruction &I) {
  const auto *Store = dyn_cast<StoreInst>(&I);
  return Store ? getUnderlyingObject(Store->getPointerOperand()) : &I;
}

/// The pointers that \p I derives a pointer from, or variables that contain
/// them.
static SmallVector<const Value *, 4> getSources(const Instruction &I) {
  if (const auto *Store = dyn_cast<StoreInst>(&I)) {
    const Value *Stored = Store->getValueOperand();
    if (Stored->getType()->isPointerTy())
      return {Stored};
  } else if (I.getType()->isPointerTy()) {
    if (const auto *Select = dyn_cast<SelectInst>(&I))
      return {Select->getTrueValue(), Select->getFalseValue()};
    if (isa<PHINode>(I))
      return {I.value_op_begin(), I.value_op_end()};
    if (const auto *Load = dyn_cast<LoadInst>(&I))
      return {getUnderlyingObject(Load->getPointerOperand())};
    if (isa<GetElementPtrInst, CastInst>(I))
      return {I.getOperand(0)};
  }
  return {};
}

void LongChains::visit(const Instruction &I) {
  const auto Sources = getSources(I);
  if (Sources.empty())
    return;
  const bool IsSelect = isa<SelectInst>(I);
  Chain Result;
  for (const Value *Source : Sources) {
    const Chain SourceChain = Chains.lookup(Source);
    Result.Alternations =
        std::max(Result.Alternations, SourceChain.Alternations);
    Result.Selects = IsSelect
                         ? SaturatingAdd(Result.Selects, SourceChain.Selects)
                         : std::max(Result.Selects, SourceChain.Selects);
  }
  if (IsSelect)
    Result.Selects = SaturatingAdd(Result.Selects, 1u);
  if (IsSelect ? Result.Alternations % 2 == 0
               : isa<GetElementPtrInst>(I) && Result.Alternations % 2)
    ++Result.Alternations;
  Chains[getResult(I)] = Result;
}

LongChains::LongChains(const Function &F) {
  for (const Instruction &I : instructions(F))
    visit(I);
  for (const BasicBlock &Block : reverse(F))
    for (const Instruction &I : reverse(Block)) {
      const Value *Result = getResult(I);
      const Chain ResultChain = Chains.lookup(Result);
      if (ResultChain.Alternations > 2 * MaxSelects ||
          ResultChain.Selects > MaxDuplicates)
        Members.insert(Result);
      if (!contain(Result))
        continue;
      const auto Sources = getSources(I);
      Members.insert(Sources.begin(), Sources.end());
    }
}

//===----------------------------------------------------------------------===//
// Passes
//===----------------------------------------------------------------------===//

bool HideOffsets::runOnFunction(Function &F) {
  const auto All = instructions(F);
  if (!hasNItemsOrMore(All.begin(), All.end(), MaxSelects + 1, isPointerSelect))
    return false;
  const LongChains Chains(F);
  DenseMap<const Value *, Instruction *> Hidden;
  for (Instruction &I : All) {
    auto *GEP = dyn_cast<GetElementPtrInst>(&I);
    if (!GEP || !GEP->hasAllConstantIndices() || !Chains.contain(GEP))
      continue;
    Use &FirstIndex = *GEP->idx_begin();
    Instruction *&Frozen = Hidden[FirstIndex];
    // At the start of the function, where RestoreOffsets expects it.
    if (!Frozen)
      Frozen = new FreezeInst(FirstIndex, "step", &F.getEntryBlock().front());
    FirstIndex = Frozen;
  }
  return !Hidden.empty();
}

bool RestoreOffsets::runOnFunction(Function &F) {
  bool Changed = false;
  const auto GetFirst = [&] {
    return dyn_cast<FreezeInst>(&F.getEntryBlock().front());
  };
  for (FreezeInst *Frozen = GetFirst();
       Frozen && isa<ConstantInt>(Frozen->getOperand(0)); Frozen = GetFirst()) {
    Frozen->replaceAllUsesWith(Frozen->getOperand(0));
    Frozen->eraseFromParent();
    Changed = true;
  }
  return Changed;
}
