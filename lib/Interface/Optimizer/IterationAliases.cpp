//===- IterationAliases.cpp - Aliases of pointers chosen in iterations ----===//
//
// If two selects have the same condition, BasicAA only compares the values that
// they select together, and for two PHIs in the same block those of the same
// edge. The condition may have changed in between:
//
//   for (...) {
//     local int *to = flag[i] ? a : b, *other = flag[i] ? b : a;
//     other[0] = i;
//     sum += last[0]; // may be `other`
//     last = to;
//   }
//
// Pointers of different iterations are distinct here if all arrays are to which
// they may point.
//
//===----------------------------------------------------------------------===//

#include "Interface/Optimizer/IterationAliases.h"
#include "IR/ValueSearch.h"
#include "Interface/Optimizer/WrappedIndexes.h"
#include "llvm/Analysis/BasicAliasAnalysis.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

/// Whether both values belong to the same iteration in the current query.
bool isEqualInCycles(BasicAAResult &Analysis, const Value *A,
                     const Value *B) __asm__("_ZN4llvm13BasicAAResult29isValueE"
                                             "qualInPotentialCyclesEPKNS_"
                                             "5ValueES3_");

/// Returns a value that is computed when \p A and \p B are chosen together, or
/// null for other pointers.
static const Value *getCommonChoice(const Value *A, const Value *B) {
  A = A->stripPointerCastsForAliasAnalysis();
  B = B->stripPointerCastsForAliasAnalysis();
  const auto *Select = dyn_cast<SelectInst>(A),
             *Other = dyn_cast<SelectInst>(B);
  if (Select && Other && Select->getCondition() == Other->getCondition())
    return Select->getCondition();
  return isa<PHINode>(A) && isa<PHINode>(B) &&
                 cast<PHINode>(A)->getParent() == cast<PHINode>(B)->getParent()
             ? A
             : nullptr;
}

/// Whether \p Accepts accepts all objects to which \p Pointer may point.
static bool acceptsObjects(const Value &Pointer,
                           function_ref<bool(const Value &)> Accepts) {
  const auto Judge = [&](const Value &Source) {
    if (isa<PHINode, SelectInst, GEPOperator, BitCastOperator,
            AddrSpaceCastOperator>(Source))
      return KGPU::Verdict::Open;
    return !Source.getType()->isPointerTy() || Accepts(Source)
               ? KGPU::Verdict::Accepted
               : KGPU::Verdict::Refused;
  };
  constexpr unsigned MaxSources = 16;
  return KGPU::acceptsSources(Pointer, Judge, MaxSources);
}

AliasResult KGPU::getAliasOfIterations(BasicAAResult &Analysis,
                                       const MemoryLocation &A,
                                       const MemoryLocation &B,
                                       AAQueryInfo &Query) {
  // Only values that BasicAA reaches through a PHI are of other iterations.
  const bool IsNewQuery = Query.Depth <= 1;
  const Value *Choice = IsNewQuery ? nullptr : getCommonChoice(A.Ptr, B.Ptr);
  if (!Choice || isEqualInCycles(Analysis, Choice, Choice))
    return getAliasWithWrapping(Analysis, A, B, Query);
  const bool AreDistinct = acceptsObjects(*A.Ptr, [&](const Value &Object) {
    return acceptsObjects(*B.Ptr, [&](const Value &Other) {
      return getAliasWithWrapping(Analysis,
                                  MemoryLocation::getBeforeOrAfter(&Object),
                                  MemoryLocation::getBeforeOrAfter(&Other),
                                  Query) == AliasResult::NoAlias;
    });
  });
  return AreDistinct ? AliasResult::NoAlias : AliasResult::MayAlias;
}
