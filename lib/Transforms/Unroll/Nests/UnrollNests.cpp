//===- UnrollNests.cpp - Full unrolling of loop nests ---------------------===//
//
// Fully unrolls short loop nests in which a trip count depends on an outer
// loop, as in sorts and solvers of linear equations, or that may end early:
//
//   for (int i = 0; i < 4; i++)
//     for (int j = i + 1; j < 5; j++)
//
//   for (int len = 2; len <= 8; len <<= 1)
//     for (int i = 0; i < 8; i += len)
//
// Their private arrays then move to registers. LLVM's unroller visits inner
// loops first, and only once: at that time, their trip counts aren't constant.
// Leaves other nests to it. Only runs for kernels, and not if options give the
// unroller a threshold or a factor.
//
// Without this, sorts of a few elements, as in median filters, run 5 to 10
// times as long.
//
//===----------------------------------------------------------------------===//

#include "Analysis/CostModel.h"
#include "Passes.h"
#include "Transforms/Arrays/ArrayShape.h"
#include "Transforms/Unroll/LoopNest.h"
#include "Transforms/Unroll/Nests/InsertionLoop.h"
#include "Transforms/Unroll/Nests/NestCopy.h"
#include "Transforms/Unroll/Nests/RedundantEnd.h"
#include "Transforms/Unroll/UnrollPasses.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/LoopSimplify.h"
#include "llvm/Transforms/Utils/LoopUtils.h"

using namespace llvm;
using KGPU::InsertionLoop;
using KGPU::NestCopy;

namespace {
class UnrollNests : public FunctionPass {
public:
  static char ID;
  UnrollNests() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AssumptionCacheTracker>();
    getLoopAnalysisUsage(AU);
  }
};

/// The nests to unroll in a function.
class Nests {
public:
  Nests(LoopInfo &Loops, ScalarEvolution &SE, DominatorTree &DT)
      : Loops(Loops), SE(SE), DT(DT) {}

  void find();
  /// Drops nests that are too long, or that LLVM can unroll as well, unless
  /// their private arrays move to registers.
  void dropUnprofitable();
  /// Copies nests again whose private arrays stay in memory, without stores
  /// that take no effect, and nests that insert into lists, without early
  /// exits.
  void refine();
  bool replace(AssumptionCache &Assumptions);

private:
  struct Nest {
    Loop *L;
    unsigned MaxIterations;
    /// Whether LLVM's unroller knows all trip counts, too.
    bool IsRegular;
    std::unique_ptr<NestCopy> Copy;
    SmallPtrSet<AllocaInst *, 4> Arrays;
    SmallVector<InsertionLoop, 1> Insertions;
    KGPU::RedundantEnd End;
    bool StaysInMemory = false;

    bool copy(LoopInfo &Loops, bool IfConverts);
    bool hasVariableIndex(const AllocaInst &Array) const;
    bool contains(const Instruction &Access) const;
  };

  bool hasKnownTripCounts(const Loop &L);
  bool hasOtherIndexes(const Loop &L);
  bool canPromote(AllocaInst &Array);

  LoopInfo &Loops;
  ScalarEvolution &SE;
  DominatorTree &DT;
  SmallVector<Nest, 4> Found;
};
} // namespace

char UnrollNests::ID;
INITIALIZE_PASS(UnrollNests, "kgpu-unroll-nests", "Unroll loop nests", false,
                false)

FunctionPass *llvm::createUnrollNestsPass() { return new UnrollNests; }

/// The private variables that \p L accesses.
static SmallPtrSet<AllocaInst *, 4> findArrays(const Loop &L) {
  SmallPtrSet<AllocaInst *, 4> Result;
  for (const BasicBlock *Block : L.blocks())
    for (const Instruction &I : *Block)
      if (const Value *Pointer = getLoadStorePointerOperand(&I))
        if (const auto *Array =
                dyn_cast<AllocaInst>(getUnderlyingObject(Pointer)))
          Result.insert(const_cast<AllocaInst *>(Array));
  return Result;
}

/// Copies all iterations. Returns false if the nest is too long.
bool Nests::Nest::copy(LoopInfo &Loops, bool IfConverts) {
  // Enough for a sort of 60 elements, which takes 8 times as long in memory.
  constexpr unsigned MaxArrayNest = 12 * KGPU::FullUnrollThreshold;
  Copy = std::make_unique<NestCopy>(*L, Loops, IfConverts, End);
  return Copy->run(MaxIterations,
                   Arrays.empty() ? KGPU::FullUnrollThreshold : MaxArrayNest);
}

/// Whether some offsets from \p Array remain variable.
bool Nests::Nest::hasVariableIndex(const AllocaInst &Array) const {
  return Copy->getIndexed().count(&Array) &&
         none_of(Insertions, [&](const InsertionLoop &Insertion) {
           return Insertion.movesElementsOf(Array);
         });
}

bool Nests::Nest::contains(const Instruction &Access) const {
  return L->contains(&Access) ||
         any_of(Insertions, [&](const InsertionLoop &Insertion) {
           return Insertion.inserts(Access);
         });
}

/// Whether LLVM's unroller can handle \p L as well: a loop with a single exit,
/// and without inner loops or private arrays.
static bool isSimple(const Loop &L) {
  const BasicBlock *Exiting = L.isInnermost() ? L.getExitingBlock() : nullptr;
  const auto *Branch =
      Exiting ? dyn_cast<BranchInst>(Exiting->getTerminator()) : nullptr;
  return Branch && isa<CmpInst>(Branch->getCondition()) &&
         findArrays(L).empty();
}

/// Whether each exit of \p L depends on a comparison with a variable from
/// outside of the loop: then, its trip count isn't constant.
static bool hasVariableLimit(const Loop &L) {
  SmallVector<BasicBlock *, 4> Exiting;
  L.getExitingBlocks(Exiting);
  return all_of(Exiting, [&](const BasicBlock *Block) {
    const auto *Branch = dyn_cast<BranchInst>(Block->getTerminator());
    const auto *Compare =
        Branch ? dyn_cast<CmpInst>(Branch->getCondition()) : nullptr;
    return Compare && any_of(Compare->operands(), [&](const Value *V) {
             return !isa<Constant, GetElementPtrInst>(V) &&
                    L.isLoopInvariant(V);
           });
  });
}

/// Whether LLVM's unroller knows all trip counts in \p L.
bool Nests::hasKnownTripCounts(const Loop &L) {
  return all_of(L.getLoopsInPreorder(), [&](const Loop *Inner) {
    return SE.getSmallConstantTripCount(Inner);
  });
}

/// Whether \p L indexes private arrays by other variables than the induction
/// variables of its loops, such as a counter that runs through several loops.
bool Nests::hasOtherIndexes(const Loop &L) {
  Optional<KGPU::LoopNest> Nest;
  const auto IsOther = [&](Value *Index) {
    SmallPtrSet<const Loop *, 4> Inductions;
    if (!isa<Instruction>(Index) ||
        KGPU::collectInductionLoops(SE.getSCEV(Index), Inductions))
      return false;
    if (!Nest)
      Nest.emplace(L, Loops, SE);
    return !Nest->determines(*cast<Instruction>(Index));
  };
  return any_of(L.blocks(), [&](BasicBlock *Block) {
    return any_of(*Block, [&](Instruction &I) {
      return isa<GetElementPtrInst>(I) &&
             isa<AllocaInst>(getUnderlyingObject(&I)) &&
             any_of(drop_begin(I.operands()), IsOther);
    });
  });
}

void Nests::find() {
  for (Loop *L : Loops.getLoopsInPreorder()) {
    if (hasVariableLimit(*L) || isSimple(*L) || !L->isLoopSimplifyForm() ||
        any_of(Found, [&](const Nest &N) { return N.L->contains(L); }) ||
        any_of(L->getLoopsInPreorder(), [](const Loop *Inner) {
          return hasUnrollTransformation(Inner) == TM_Disable;
        }))
      continue;
    const unsigned Iterations = SE.getSmallConstantMaxTripCount(L);
    const bool IsRegular = hasKnownTripCounts(*L);
    if (IsRegular && !hasOtherIndexes(*L))
      continue;
    Nest N{L,
           Iterations,
           IsRegular,
           nullptr,
           findArrays(*L),
           {},
           KGPU::findRedundantEnd(*L, SE)};
    if (!N.copy(Loops, !N.Arrays.empty()))
      continue;
    for (const Loop *Inner : L->getLoopsInPreorder())
      if (InsertionLoop Insertion(*Inner); Insertion.isInsertion(SE))
        N.Insertions.push_back(Insertion);
    Found.push_back(std::move(N));
  }
}

/// Whether all offsets from \p Array will be constant.
bool Nests::canPromote(AllocaInst &Array) {
  KGPU::ArrayShape Shape;
  if (any_of(Found, [&](const Nest &N) { return N.hasVariableIndex(Array); }) ||
      !Shape.collect(Array))
    return false;
  return all_of(Shape.Accesses, [&](const KGPU::ArrayAccess &A) {
    // Not those of the copies, which aren't reachable yet.
    return !DT.isReachableFromEntry(A.Access->getParent()) ||
           any_of(Found,
                  [&](const Nest &N) { return N.contains(*A.Access); }) ||
           all_of(A.Variables, [&](const KGPU::VariableOffset &Offset) {
             SmallPtrSet<const Loop *, 4> Inductions;
             return KGPU::collectInductionLoops(SE.getSCEV(Offset.Variable),
                                                Inductions) &&
                    all_of(Inductions, [&](const Loop *L) {
                      return SE.getSmallConstantTripCount(L);
                    });
           });
  });
}

void Nests::dropUnprofitable() {
  const auto IsUnprofitable = [&](const Nest &N) {
    return (N.IsRegular || N.Copy->getSize() > KGPU::FullUnrollThreshold) &&
           !any_of(N.Arrays,
                   [&](AllocaInst *Array) { return canPromote(*Array); });
  };
  // The arrays of other nests may stay in memory then.
  while (true) {
    auto *Nest = find_if(Found, IsUnprofitable);
    if (Nest == Found.end())
      return;
    Found.erase(Nest);
  }
}

void Nests::refine() {
  for (Nest &N : Found) {
    erase_if(N.Insertions, [&](const InsertionLoop &Insertion) {
      return any_of(N.Arrays, [&](AllocaInst *Array) {
        return Insertion.movesElementsOf(*Array) && !canPromote(*Array);
      });
    });
    N.StaysInMemory = any_of(
        N.Arrays, [&](AllocaInst *Array) { return !canPromote(*Array); });
  }
  for (Nest &N : Found) {
    if (N.Insertions.empty() &&
        !(N.StaysInMemory && (N.Copy->hasIfConverted() || N.End.Comparison)))
      continue;
    N.Copy.reset();
    for (InsertionLoop &Insertion : N.Insertions)
      Insertion.visitAll(Loops, SE, DT);
    if (N.StaysInMemory)
      N.End = {};
    if (!N.copy(Loops, /*IfConverts=*/!N.StaysInMemory))
      N.Copy.reset();
  }
  erase_if(Found, [](const Nest &N) { return !N.Copy; });
}

bool Nests::replace(AssumptionCache &Assumptions) {
  bool ChangesForm = false;
  for (const Nest &N : Found)
    ChangesForm |= N.Copy->replaceLoop(SE, DT, Assumptions);
  // Only now, since the copies refer to the PHIs at the exits.
  if (ChangesForm)
    for (Loop *L : Loops) {
      simplifyLoop(L, &DT, &Loops, &SE, &Assumptions, /*MSSAU=*/nullptr,
                   /*PreserveLCSSA=*/false);
      formLCSSARecursively(*L, DT, &Loops, &SE);
    }
  return !Found.empty();
}

bool UnrollNests::runOnFunction(Function &F) {
  auto &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  if (Loops.empty() || skipFunction(F))
    return false;
  Nests Found(Loops, getAnalysis<ScalarEvolutionWrapperPass>().getSE(),
              getAnalysis<DominatorTreeWrapperPass>().getDomTree());
  Found.find();
  Found.dropUnprofitable();
  Found.refine();
  return Found.replace(
      getAnalysis<AssumptionCacheTracker>().getAssumptionCache(F));
}
