//===- IndexedWorkItems.cpp - Dimensions that index memory ----------------===//

#include "Analysis/IndexedWorkItems.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

static constexpr unsigned NumDimensions = 3,
                          AllDimensions = (1 << NumDimensions) - 1;

/// What \p V is but for a small constant and a factor, neither of which turns
/// large numbers into small ones.
static const Value &getCount(const Value &V, const DataLayout &DL) {
  constexpr unsigned SmallBits = 30;
  const Value *Count = &V, *X;
  const APInt *C;
  while (match(Count, m_ZExtOrSExt(m_Value(X))) ||
         ((match(Count, m_Add(m_Value(X), m_APInt(C))) ||
           match(Count, m_Sub(m_APInt(C), m_Value(X))) ||
           (match(Count, m_Or(m_Value(X), m_APInt(C))) &&
            MaskedValueIsZero(X, *C, DL))) &&
          C->isSignedIntN(SmallBits)) ||
         match(Count, m_NSWMul(m_Value(X), m_APInt(C))) ||
         match(Count, m_NSWShl(m_Value(X), m_APInt(C))))
    Count = X;
  return *Count;
}

/// The dimension in which \p Index counts work-items, as a bit. With two of
/// them, or a stride that may be 0, large numbers could make a small one.
static unsigned getDimension(const Value &Index, const DataLayout &DL) {
  const auto *Call = dyn_cast<CallInst>(&getCount(Index, DL));
  const auto *Dimension =
      Call && KGPU::getIntrinsicID(*Call) == Intrinsic::opencl_get_global_id
          ? dyn_cast<ConstantInt>(Call->getArgOperand(0))
          : nullptr;
  return Dimension && Dimension->getValue().ult(NumDimensions)
             ? 1u << Dimension->getZExtValue()
             : 0;
}

/// The dimensions that count elements on the way to \p Pointer: each step stays
/// within the object.
static unsigned getDimensions(const Value *Pointer, const DataLayout &DL) {
  unsigned Dimensions = 0;
  while (const auto *Step = dyn_cast<Operator>(Pointer)) {
    const auto *GEP = dyn_cast<GEPOperator>(Step);
    if (GEP && GEP->isInBounds())
      for (const Use &Index : GEP->indices())
        Dimensions |= getDimension(*Index, DL);
    else if (Step->getOpcode() != Instruction::BitCast)
      return 0;
    Pointer = Step->getOperand(0);
  }
  return isa<Argument, GlobalVariable>(Pointer) ? Dimensions : 0;
}

/// Pixels outside of an image can't be written.
static unsigned getDimensionsOfPixel(const CallInst &Call,
                                     const DataLayout &DL) {
  if (KGPU::getIntrinsicID(Call) != Intrinsic::kgpu_image_store)
    return 0;
  unsigned Dimensions = 0;
  const Value *Rest = Call.getArgOperand(1);
  while (const auto *Insert = dyn_cast<InsertElementInst>(Rest)) {
    Dimensions |= getDimension(*Insert->getOperand(1), DL);
    Rest = Insert->getOperand(0);
  }
  return Dimensions;
}

/// The dimensions in which work-items that come through \p Block count what
/// they reach.
static unsigned getDimensions(const BasicBlock &Block, const DataLayout &DL) {
  unsigned Dimensions = 0;
  for (const Instruction &I : Block) {
    if (const Value *Pointer = getLoadStorePointerOperand(&I)) {
      const Type *Element =
          Pointer->getType()->getNonOpaquePointerElementType();
      // Only bytes can be so many, where pointers are long.
      if (DL.getPointerSize(GLOBAL_ADDR_SPACE) == 4 || !Element->isIntegerTy(8))
        Dimensions |= getDimensions(Pointer, DL);
    }
    if (const auto *Call = dyn_cast<CallInst>(&I))
      Dimensions |= getDimensionsOfPixel(*Call, DL);
  }
  return Dimensions;
}

static bool hasEffect(const BasicBlock &Block) {
  return any_of(Block, [](const Instruction &I) {
    return !I.isTerminator() && I.mayHaveSideEffects();
  });
}

/// Whether the least of all numbers of work-items, as a signed one, passes.
static bool isUpperLimit(const Value *Condition, const DataLayout &DL) {
  const Value *A, *B;
  if (match(Condition, m_LogicalAnd(m_Value(A), m_Value(B))))
    return isUpperLimit(A, DL) && isUpperLimit(B, DL);
  ICmpInst::Predicate Predicate;
  return match(Condition, m_ICmp(Predicate, m_Value(A), m_Value(B))) &&
         ((Predicate == ICmpInst::ICMP_SLT && getDimension(*A, DL)) ||
          (Predicate == ICmpInst::ICMP_SGT && getDimension(*B, DL)));
}

namespace {
/// How work-items come to a block.
struct Way {
  const BasicBlock *Block;
  /// The dimensions that have counted nothing yet.
  unsigned Left;
  /// Whether they have done nothing but to stay behind an upper limit. Nobody
  /// learns of their numbers then.
  bool IsIdle;
};
} // namespace

unsigned KGPU::getIndexedDimensions(const Function &F) {
  // What a function gets may differ by work-item.
  if (!isOpenclKernelFunction(F))
    return 0;
  const DataLayout &DL = F.getParent()->getDataLayout();
  unsigned Indexed = AllDimensions;
  /// What was left on any way to a block, idle or not.
  DenseMap<const BasicBlock *, std::array<unsigned, 2>> Known;
  SmallVector<Way, 16> Work = {{&F.getEntryBlock(), AllDimensions, true}};
  while (!Work.empty() && Indexed) {
    Way W = Work.pop_back_val();
    unsigned &Before = Known[W.Block][W.IsIdle];
    W.Left &= ~Before;
    Before |= W.Left;
    if (W.Left)
      W.Left &= ~getDimensions(*W.Block, DL) & Indexed;
    if (!W.Left)
      continue;
    W.IsIdle &= !hasEffect(*W.Block);
    const Instruction *End = W.Block->getTerminator();
    if (isa<ReturnInst>(End) && !W.IsIdle)
      Indexed &= ~W.Left;
    const auto *Branch = dyn_cast<BranchInst>(End);
    const bool IsLimited = Branch && Branch->isConditional() &&
                           isUpperLimit(Branch->getCondition(), DL);
    for (unsigned N = 0; N != End->getNumSuccessors(); ++N)
      Work.push_back({End->getSuccessor(N), W.Left,
                      W.IsIdle && (End->getNumSuccessors() == 1 ||
                                   (IsLimited && N == 1))});
  }
  return Indexed;
}
