//===- SelectAliases.cpp - Aliases of selects in different iterations -----===//
//
// If two selects have the same condition, BasicAA only compares the values that
// they select together. The condition may have changed in between:
//
//   for (...) {
//     local int *to = flag[i] ? a : b, *other = flag[i] ? b : a;
//     other[0] = i;
//     sum += last[0]; // may be `other`
//     last = to;
//   }
//
//===----------------------------------------------------------------------===//

#include "Interface/Optimizer/SelectAliases.h"
#include "Interface/Optimizer/WrappedIndexes.h"
#include "llvm/Analysis/BasicAliasAnalysis.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

/// Whether both values belong to the same iteration in the current query.
bool isEqualInCycles(BasicAAResult &Analysis, const Value *A,
                     const Value *B) __asm__("_ZN4llvm13BasicAAResult29isValueE"
                                             "qualInPotentialCyclesEPKNS_"
                                             "5ValueES3_");

static const SelectInst *getSelect(const MemoryLocation &Location) {
  return dyn_cast<SelectInst>(
      Location.Ptr->stripPointerCastsForAliasAnalysis());
}

AliasResult KGPU::getAliasOfSelects(BasicAAResult &Analysis,
                                    const MemoryLocation &A,
                                    const MemoryLocation &B,
                                    AAQueryInfo &Query) {
  const SelectInst *First = getSelect(A), *Second = getSelect(B);
  if (!First || !Second || First->getCondition() != Second->getCondition() ||
      isEqualInCycles(Analysis, First->getCondition(), First->getCondition()))
    return getAliasWithWrapping(Analysis, A, B, Query);
  const auto IsDistinct = [&](const Value *Selected) {
    return getAliasOfSelects(Analysis, A, B.getWithNewPtr(Selected), Query) ==
           AliasResult::NoAlias;
  };
  return IsDistinct(Second->getTrueValue()) &&
                 IsDistinct(Second->getFalseValue())
             ? AliasResult::NoAlias
             : AliasResult::MayAlias;
}
