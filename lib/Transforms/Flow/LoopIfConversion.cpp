//===- LoopIfConversion.cpp - If-conversion in innermost loops ------------===//
//
// Replaces short branches in innermost loops with selects, so that the loop can
// become a single block. LLVM can then unroll it, and loads of several
// iterations are pending at once:
//
//   loop:                                    loop:
//     %y = load ...                            %y = load ...
//     %c = icmp slt %y, %x                     %c = icmp slt %y, %x
//     br %c, label %more, label %next          %n = add %r, 1
//   more:                                =>    %s = select %c, %n, %r
//     %n = add %r, 1                           ...
//     br label %next
//   next:
//     %s = phi [ %n, %more ], [ %r, %loop ]
//
// Also merges the two branches of a condition such as "a && b" or "a || b" into
// one.
//
// Lanes that would have skipped a load from a buffer load from an address that
// all lanes access. Where they skip it since two variables are equal, the
// address is often safe itself:
//
//   for (int j = 0; j < n; j++)
//     if (j != i)
//       force += attract(in[i], in[j]);
//
// Doesn't convert uniform branches, unless they wait for a load and skip
// little, or branches around stores and other side effects. Only changes
// kernels, no shaders.
//
// Without this, real programs run 0.2 % longer, some products of a matrix and a
// vector twice as long, and the forces between bodies 2.3 times as long.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Flow/LoopIfConversion.h"
#include "Analysis/WindowLoops.h"
#include "Chip/ModuleInfo.h"
#include "Passes.h"
#include "Transforms/Flow/FlowDiamond.h"
#include "Transforms/Flow/FlowPasses.h"
#include "Transforms/Flow/FlowRegion.h"
#include "Transforms/Flow/ShortCircuits.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/DomTreeUpdater.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/LoopUtils.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {

class LoopIfConversion : public FunctionPass {
public:
  static char ID;
  LoopIfConversion() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addPreserved<LoopInfoWrapperPass>();
  }
};

} // namespace

char LoopIfConversion::ID;
INITIALIZE_PASS_BEGIN(LoopIfConversion, "kgpu-loop-if-conversion",
                      "If-conversion in innermost loops", false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(LoopIfConversion, "kgpu-loop-if-conversion",
                    "If-conversion in innermost loops", false, false)

FunctionPass *llvm::createLoopIfConversionPass() {
  return new LoopIfConversion;
}

namespace {

/// Converts the branches of innermost loops.
class IfConverter {
public:
  IfConverter(Function &F, DominatorTree &DT, LoopInfo &LI)
      : LI(LI), DTU(DT, DomTreeUpdater::UpdateStrategy::Eager), Uniform(F) {}

  bool convert(const Loop &L);

private:
  bool isWorthKeeping(const Instruction &Terminator, const Loop &L,
                      unsigned Cost);
  bool convertDiamond(Instruction &Terminator, const Loop &L);
  bool mergeShortCircuit(BranchInst &First, const Loop &L);
  bool convertRegion(Instruction &Terminator, const Loop &L, bool OnlyShared);
  bool convertAny(const Loop &L);

  LoopInfo &LI;
  DomTreeUpdater DTU;
  KGPU::UniformBranches Uniform;
};

} // namespace

static unsigned getMaxCost(const Instruction &Terminator) {
  constexpr unsigned MaxRareCost = 8;
  const auto *Branch = dyn_cast<BranchInst>(&Terminator);
  const auto *Test =
      Branch ? dyn_cast<ICmpInst>(Branch->getCondition()) : nullptr;
  if (!Test || !Test->isEquality() || isa<Constant>(Test->getOperand(1)))
    return KGPU::MaxSpeculationCost;
  // Two variables are seldom equal: the branch usually skips the arm.
  const bool Differs = Test->getPredicate() == ICmpInst::ICMP_NE;
  const auto HasArm = [Branch](unsigned Index) {
    return Branch->getSuccessor(Index)->getUniquePredecessor() != nullptr;
  };
  return HasArm(Differs) && !HasArm(!Differs) ? MaxRareCost
                                              : KGPU::MaxSpeculationCost;
}

bool IfConverter::convertDiamond(Instruction &Terminator, const Loop &L) {
  KGPU::FlowDiamond Diamond(Terminator);
  if (!Diamond.getJoin() || Diamond.getJoin() == L.getHeader() ||
      !L.contains(Diamond.getJoin()) ||
      Diamond.getSpeculationCost() > getMaxCost(Terminator) ||
      isWorthKeeping(Terminator, L, Diamond.getSpeculationCost()))
    return false;
  Diamond.convertToSelects(DTU, LI);
  return true;
}

/// Whether \p V depends on a load in \p L.
static bool isLoadedIn(const Loop &L, const Value &V) {
  constexpr unsigned MaxValues = 16;
  SmallSetVector<const Instruction *, MaxValues> Values;
  const auto Add = [&](const Value *Of) {
    if (const auto *I = dyn_cast<Instruction>(Of);
        I && L.contains(I) && !isa<PHINode>(I))
      Values.insert(I);
  };
  Add(&V);
  for (unsigned N = 0; N != Values.size() && N != MaxValues; ++N) {
    if (isa<LoadInst>(Values[N]))
      return true;
    for_each(Values[N]->operands(), Add);
  }
  return false;
}

/// Whether \p Terminator is uniform, and skips more than it costs. Conditions
/// without a load are cheap, and often known after unrolling or unswitching.
bool IfConverter::isWorthKeeping(const Instruction &Terminator, const Loop &L,
                                 unsigned Cost) {
  constexpr unsigned MaxUniformCost = 16;
  return (Cost > MaxUniformCost || !isLoadedIn(L, *Terminator.getOperand(0))) &&
         Uniform.contains(Terminator);
}

/// Whether \p Next waits for a load that no other instruction needs.
static bool waitsForOwnLoad(const KGPU::ShortCircuit &Next) {
  const auto *Test = dyn_cast<CmpInst>(Next.Branch->getCondition());
  return Test && Test->hasOneUse() && isa<LoadInst>(Test->getOperand(0)) &&
         Test->getOperand(0)->hasOneUse();
}

/// Merges \p First with a branch in one of its successors.
bool IfConverter::mergeShortCircuit(BranchInst &First, const Loop &L) {
  constexpr unsigned MaxConditionCost = 8;
  const auto IsInBody = [&](const BasicBlock *To) {
    return To != L.getHeader() && L.contains(To);
  };
  for (const unsigned Index : {0, 1}) {
    const KGPU::ShortCircuit Next = KGPU::findShortCircuit(First, Index);
    if (!Next.Branch || !IsInBody(Next.Shared) || !IsInBody(Next.Other) ||
        KGPU::getSpeculationCost(*Next.Branch->getParent()) >
            MaxConditionCost ||
        // If the merged branch can't become a select, it had better skip the
        // load.
        (Next.Other->getSingleSuccessor() != Next.Shared &&
         waitsForOwnLoad(Next)) ||
        Uniform.contains(First))
      continue;
    LI.removeBlock(Next.Branch->getParent());
    KGPU::mergeBranches(First, Next, DTU);
    return true;
  }
  return false;
}

/// The limit for the cost of \p Region, which begins with \p Terminator.
static unsigned getMaxRegionCost(const Instruction &Terminator,
                                 const KGPU::FlowRegion &Region) {
  // Two variables are seldom equal, as in "if (i == j) continue;": the branch
  // seldom skips anything.
  constexpr unsigned MaxUsualCost = 200;
  ICmpInst::Predicate Pred;
  const auto *Branch = dyn_cast<BranchInst>(&Terminator);
  return Branch &&
                 match(Branch->getCondition(),
                       m_ICmp(Pred, m_Value(), m_Unless(m_Constant()))) &&
                 ICmpInst::isEquality(Pred) &&
                 Branch->getSuccessor(Pred == ICmpInst::ICMP_NE) ==
                     Region.getJoin()
             ? MaxUsualCost
             : getMaxCost(Terminator);
}

/// Whether loads of several iterations of \p L may be pending at once after
/// if-conversion. If the loop will be unrolled completely, SpeculateArms knows
/// better which branches it should convert.
static bool mayLoadEarly(const Loop &L) {
  constexpr unsigned MaxShortTripCount = 8;
  const unsigned TripCount = KGPU::matchWindowLoop(L).TripCount;
  return (!TripCount || TripCount > MaxShortTripCount) &&
         !(hasUnrollTransformation(&L) & TM_Disable);
}

/// Converts all branches between \p Terminator and the join of its paths. With
/// \p OnlyShared, only if that saves selects.
bool IfConverter::convertRegion(Instruction &Terminator, const Loop &L,
                                bool OnlyShared) {
  KGPU::FlowRegion Region(Terminator, L, DTU.getDomTree());
  if (!Region.getJoin() ||
      (OnlyShared && !KGPU::hasSharedValues(Region.getJoin())) ||
      Region.getSpeculationCost() > getMaxRegionCost(Terminator, Region) ||
      isWorthKeeping(Terminator, L, Region.getSpeculationCost()) ||
      (Region.hasLoads() &&
       !(mayLoadEarly(L) && Region.hasIndependentConditions() &&
         Region.findSafeAddresses())))
    return false;
  Region.convertToSelects(DTU, LI);
  return true;
}

/// Converts one branch, or several if they share an arm. Returns false if there
/// is none left.
bool IfConverter::convertAny(const Loop &L) {
  const auto HasChoice = [](const BasicBlock *Block) {
    return Block->getTerminator()->getNumSuccessors() > 1;
  };
  if (any_of(L.getBlocks(), KGPU::hasSharedValues))
    for (BasicBlock *Block : make_filter_range(L.getBlocks(), HasChoice))
      if (convertRegion(*Block->getTerminator(), L, /*OnlyShared=*/true))
        return true;
  // Inner branches first: outer ones can only be converted after them.
  for (BasicBlock *Block :
       make_filter_range(reverse(L.getBlocks()), HasChoice)) {
    Instruction &End = *Block->getTerminator();
    auto *Branch = dyn_cast<BranchInst>(&End);
    if (convertDiamond(End, L) || (Branch && mergeShortCircuit(*Branch, L)) ||
        convertRegion(End, L, /*OnlyShared=*/false))
      return true;
  }
  return false;
}

bool IfConverter::convert(const Loop &L) {
  constexpr unsigned MaxBlocks = 32;
  bool Changed = false;
  while (L.getNumBlocks() > 1 && L.getNumBlocks() <= MaxBlocks && convertAny(L))
    Changed = true;
  return Changed;
}

bool KGPU::convertBranches(const Loop &L, DominatorTree &DT, LoopInfo &LI) {
  return IfConverter(*L.getHeader()->getParent(), DT, LI).convert(L);
}

bool LoopIfConversion::runOnFunction(Function &F) {
  if (skipFunction(F) || !KGPUModuleInfo::isModuleCLKernel(*F.getParent()))
    return false;
  auto &LI = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  IfConverter Converter(F, getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
                        LI);
  bool Changed = false;
  for (const Loop *L : LI.getLoopsInPreorder())
    if (L->isInnermost())
      Changed |= Converter.convert(*L);
  return Changed;
}
