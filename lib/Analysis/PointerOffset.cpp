//===- PointerOffset.cpp - Pointers as base plus offset -------------------===//

#include "Analysis/PointerOffset.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/ValueSearch.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::KGPU;
using namespace llvm::PatternMatch;

Value *KGPU::getAccessedPointer(Instruction &I) {
  const unsigned Id = getIntrinsicID(I);
  return Id == Intrinsic::kgpu_fload_component ||
                 Id == Intrinsic::kgpu_iload_component
             ? I.getOperand(0)
             : getLoadStorePointerOperand(&I);
}

Optional<PointerOffset> PointerOffset::of(Value &Pointer,
                                          const DataLayout &DL) {
  constexpr unsigned MaxSteps = 8;
  APInt Offset(64, 0);
  PointerOffset Distance;
  Distance.Base = Pointer.stripPointerCasts();
  while (auto *GEP = dyn_cast<GetElementPtrInst>(Distance.Base)) {
    if (!cast<GEPOperator>(GEP)->collectOffset(DL, 64, Distance.Steps,
                                               Offset) ||
        Distance.Steps.size() > MaxSteps)
      return None;
    Distance.Base = GEP->getPointerOperand()->stripPointerCasts();
  }
  Distance.Constant = Offset.getSExtValue();
  return Distance;
}

/// Whether \p V adds a constant that needs more than 32 bits to a pointer, or
/// to the integer that becomes one. Address computations can be split into such
/// an add and others that compensate it: truncating any of them would be wrong.
static bool addsWideConstant(const Value &V, const DataLayout &DL) {
  const APInt *C;
  if (match(&V, m_IntToPtr(m_Add(m_Value(), m_APInt(C)))))
    return !C->isSignedIntN(32);
  const auto *GEP = dyn_cast<GetElementPtrInst>(&V);
  APInt Distance(GEP ? DL.getIndexTypeSizeInBits(GEP->getType()) : 64, 0);
  return GEP && GEP->accumulateConstantOffset(DL, Distance) &&
         !Distance.isSignedIntN(32);
}

/// Accepts \p U if it is the address of an access. The result of a cast, PHI or
/// GEP has to be checked in turn.
static Verdict classifyUse(const Use &U) {
  const auto *I = cast<Instruction>(U.getUser());
  if (addsWideConstant(*I, I->getModule()->getDataLayout()))
    return Verdict::Refused;
  if (isa<GetElementPtrInst, BitCastInst, AddrSpaceCastInst, PHINode>(I))
    return Verdict::Open;
  const bool IsAddress =
      isa<StoreInst>(I)
          ? U.getOperandNo() == StoreInst::getPointerOperandIndex()
          : (isa<AtomicRMWInst, AtomicCmpXchgInst>(I) && !U.getOperandNo()) ||
                isa<LoadInst>(I) || getIntrinsicID(*I);
  return IsAddress ? Verdict::Accepted : Verdict::Refused;
}

/// Whether \p V is only used as the address of accesses, through at most four
/// levels of casts, PHIs and GEPs. The set visits a PHI once per level, even if
/// hundreds of its incoming values are the same address.
static bool isOnlyUsedAsAddress(const Value &V) {
  constexpr unsigned MaxUseDepth = 4;
  SmallPtrSet<const Value *, 8> Addresses;
  Addresses.insert(&V);
  for (unsigned Step = 0; Step != MaxUseDepth && !Addresses.empty(); ++Step) {
    SmallPtrSet<const Value *, 8> Next;
    for (const Value *Address : Addresses)
      for (const Use &U : Address->uses())
        switch (classifyUse(U)) {
        case Verdict::Refused:
          return false;
        case Verdict::Open:
          Next.insert(U.getUser());
          break;
        case Verdict::Accepted:
          break;
        }
    Addresses = std::move(Next);
  }
  return Addresses.empty();
}

bool KGPU::hasNarrowOffset(const GetElementPtrInst &GEP) {
  const DataLayout &DL = GEP.getModule()->getDataLayout();
  return !addsWideConstant(GEP, DL) &&
         !addsWideConstant(*GEP.getPointerOperand()->stripPointerCasts(), DL) &&
         (isOnlyUsedAsAddress(GEP) ||
          (GEP.isInBounds() && isa<GlobalVariable>(getUnderlyingObject(&GEP))));
}
