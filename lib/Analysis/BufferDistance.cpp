//===- BufferDistance.cpp - What a pointer adds to its buffer -------------===//

#include "Analysis/BufferDistance.h"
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

Optional<BufferDistance> BufferDistance::of(Value &Pointer,
                                            const DataLayout &DL) {
  constexpr unsigned MaxSteps = 8;
  APInt Offset(64, 0);
  BufferDistance Distance;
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

/// Whether \p V takes a constant step that 32 bits can't hold, as a pointer or
/// already as a number. Sums that lead into a buffer are taken apart into such
/// a step and others that make up for it: none of them may lose its upper word.
static bool isLongStep(const Value &V, const DataLayout &DL) {
  const APInt *C;
  if (match(&V, m_IntToPtr(m_Add(m_Value(), m_APInt(C)))))
    return !C->isSignedIntN(32);
  const auto *GEP = dyn_cast<GetElementPtrInst>(&V);
  APInt Distance(GEP ? DL.getIndexTypeSizeInBits(GEP->getType()) : 64, 0);
  return GEP && GEP->accumulateConstantOffset(DL, Distance) &&
         !Distance.isSignedIntN(32);
}

/// Whether \p U only says where to read and write, or to get there.
static Verdict judgeUse(const Use &U) {
  const auto *I = cast<Instruction>(U.getUser());
  if (isLongStep(*I, I->getModule()->getDataLayout()))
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

/// Whether \p V only leads to accesses, in up to four steps. A phi may name the
/// same address for hundreds of ways: each step has it once.
static bool isOnlyAddress(const Value &V) {
  constexpr unsigned MostSteps = 4;
  SmallPtrSet<const Value *, 8> Addresses;
  Addresses.insert(&V);
  for (unsigned Step = 0; Step != MostSteps && !Addresses.empty(); ++Step) {
    SmallPtrSet<const Value *, 8> Next;
    for (const Value *Address : Addresses)
      for (const Use &U : Address->uses())
        switch (judgeUse(U)) {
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

bool KGPU::isShortDistance(const GetElementPtrInst &GEP) {
  const DataLayout &DL = GEP.getModule()->getDataLayout();
  return !isLongStep(GEP, DL) &&
         !isLongStep(*GEP.getPointerOperand()->stripPointerCasts(), DL) &&
         (isOnlyAddress(GEP) ||
          (GEP.isInBounds() && isa<GlobalVariable>(getUnderlyingObject(&GEP))));
}
