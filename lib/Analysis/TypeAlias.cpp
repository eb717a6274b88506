//===- TypeAlias.cpp - Numbers of different types do not overlap ----------===//

#include "Analysis/TypeAlias.h"
#include "IR/KernelQueries.h"
#include "IR/Metadata/Marks.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

void TypeAlias::readModule(const Module &M) {
  IsRelaxed = M.getNamedMetadata(KGPU::Mark::RelaxedTypes);
  OnlyRead.clear();
}

AliasResult TypeAlias::alias(const MemoryLocation &A, const MemoryLocation &B,
                             AAQueryInfo &Query) {
  const AliasResult Result = Rule.alias(A, B, Query);
  return Result == AliasResult::NoAlias &&
                 (!IsRelaxed || areSeparateBuffers(A.Ptr, B.Ptr))
             ? Result
             : AAResultBase::alias(A, B, Query);
}

bool TypeAlias::areSeparateBuffers(const Value *A, const Value *B) {
  const auto *X = dyn_cast<Argument>(getUnderlyingObject(A)),
             *Y = dyn_cast<Argument>(getUnderlyingObject(B));
  return X && Y && X != Y && KGPU::isOpenclKernelFunction(*X->getParent()) &&
         (isOnlyRead(*X) || isOnlyRead(*Y));
}

bool TypeAlias::isOnlyRead(const Argument &A) {
  const auto [Known, IsNew] = OnlyRead.try_emplace(&A, false);
  if (!IsNew)
    return Known->second;
  SmallSetVector<const Value *, 16> Pointers;
  Pointers.insert(&A);
  for (unsigned I = 0; I != Pointers.size(); ++I)
    for (const User *U : Pointers[I]->users()) {
      if (isa<GetElementPtrInst, BitCastInst, AddrSpaceCastInst, PHINode,
              SelectInst>(U))
        Pointers.insert(U);
      else if (!isa<LoadInst, ICmpInst>(U))
        return false;
    }
  return Known->second = true;
}
