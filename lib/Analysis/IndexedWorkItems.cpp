//===- IndexedWorkItems.cpp - Dimensions that index memory ----------------===//

#include "Analysis/IndexedWorkItems.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "IR/ValueSearch.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

static constexpr unsigned NumDimensions = 3,
                          AllDimensions = (1 << NumDimensions) - 1,
                          SmallBits = 30;

namespace {
/// What a way through the kernel tells of values.
struct Facts {
  const DataLayout &DL;
  /// Null once a loop has started its second iteration.
  const DominatorTree *FirstIterations;
};
} // namespace

/// The start of a counter; null for what several ways bring.
static const Value *getStart(const PHINode &Phi, const DominatorTree &DT) {
  const Value *Start = nullptr;
  for (const BasicBlock *Before : Phi.blocks())
    if (!DT.dominates(Phi.getParent(), Before)) {
      if (Start)
        return nullptr;
      Start = Phi.getIncomingValueForBlock(Before);
    }
  return Start;
}

/// Null for what isn't constant, as counters are in first iterations.
static Constant *getConstant(const Value &V, const Facts &Known,
                             unsigned Depth = 0) {
  constexpr unsigned MostLevels = 4;
  if (isa<Constant>(V))
    return const_cast<Constant *>(cast<Constant>(&V));
  if (!Known.FirstIterations || Depth == MostLevels)
    return nullptr;
  if (const auto *Phi = dyn_cast<PHINode>(&V)) {
    const Value *Start = getStart(*Phi, *Known.FirstIterations);
    return Start ? getConstant(*Start, Known, Depth + 1) : nullptr;
  }
  if (!isa<BinaryOperator, ICmpInst>(V))
    return nullptr;
  const auto &I = cast<Instruction>(V);
  // One side may be enough, as in 0 * width.
  Value *Sides[2];
  for (const unsigned Side : {0, 1}) {
    Value *Operand = I.getOperand(Side);
    Constant *Number = getConstant(*Operand, Known, Depth + 1);
    Sides[Side] = Number ? Number : Operand;
  }
  const auto *Compare = dyn_cast<ICmpInst>(&I);
  return dyn_cast_or_null<Constant>(
      Compare ? SimplifyICmpInst(Compare->getPredicate(), Sides[0], Sides[1],
                                 Known.DL)
              : SimplifyBinOp(I.getOpcode(), Sides[0], Sides[1], Known.DL));
}

static bool isSmallNumber(const Value &V, const Facts &Known) {
  const auto *Number = dyn_cast_or_null<ConstantInt>(getConstant(V, Known));
  return Number && Number->getValue().isSignedIntN(SmallBits);
}

/// What \p V is but for a small constant and a factor, neither of which turns
/// large numbers into small ones.
static const Value &getCount(const Value &V, const Facts &Known) {
  const Value *Count = &V, *X, *Y;
  const APInt *C;
  while (match(Count, m_ZExtOrSExt(m_Value(X))) ||
         (match(Count, m_Add(m_Value(X), m_Value(Y))) &&
          (isSmallNumber(*Y, Known) ||
           (std::swap(X, Y), isSmallNumber(*Y, Known)))) ||
         ((match(Count, m_Sub(m_APInt(C), m_Value(X))) ||
           (match(Count, m_Or(m_Value(X), m_APInt(C))) &&
            MaskedValueIsZero(X, *C, Known.DL))) &&
          C->isSignedIntN(SmallBits)) ||
         match(Count, m_NSWMul(m_Value(X), m_APInt(C))) ||
         match(Count, m_NSWShl(m_Value(X), m_APInt(C))))
    Count = X;
  return *Count;
}

/// The dimension in which \p Index counts work-items, as a bit. With two of
/// them, or a stride that may be 0, large numbers could make a small one.
static unsigned getDimension(const Value &Index, const Facts &Known) {
  const auto *Call = dyn_cast<CallInst>(&getCount(Index, Known));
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
static unsigned getDimensions(const Value *Pointer, const Facts &Known) {
  // Each of thousands of accesses may begin where the last one was.
  constexpr unsigned MostSteps = 64;
  unsigned Dimensions = 0, Steps = 0;
  while (const auto *Step = dyn_cast<Operator>(Pointer)) {
    if (++Steps > MostSteps)
      return 0;
    const auto *GEP = dyn_cast<GEPOperator>(Step);
    if (GEP && GEP->isInBounds())
      for (const Use &Index : GEP->indices())
        Dimensions |= getDimension(*Index, Known);
    else if (Step->getOpcode() != Instruction::BitCast)
      return 0;
    Pointer = Step->getOperand(0);
  }
  return isa<Argument, GlobalVariable>(Pointer) ? Dimensions : 0;
}

/// Pixels outside of an image can't be written.
static unsigned getDimensionsOfPixel(const CallInst &Call, const Facts &Known) {
  if (KGPU::getIntrinsicID(Call) != Intrinsic::kgpu_image_store)
    return 0;
  unsigned Dimensions = 0;
  const Value *Rest = Call.getArgOperand(1);
  while (const auto *Insert = dyn_cast<InsertElementInst>(Rest)) {
    Dimensions |= getDimension(*Insert->getOperand(1), Known);
    Rest = Insert->getOperand(0);
  }
  return Dimensions;
}

/// The dimensions in which work-items that come through \p Block count what
/// they reach.
static unsigned getDimensions(const BasicBlock &Block, const Facts &Known) {
  unsigned Dimensions = 0;
  for (const Instruction &I : Block) {
    if (const Value *Pointer = getLoadStorePointerOperand(&I)) {
      const Type *Element =
          Pointer->getType()->getNonOpaquePointerElementType();
      // Only bytes can be so many, where pointers are long.
      if (Known.DL.getPointerSize(GLOBAL_ADDR_SPACE) == 4 ||
          !Element->isIntegerTy(8))
        Dimensions |= getDimensions(Pointer, Known);
    }
    if (const auto *Call = dyn_cast<CallInst>(&I))
      Dimensions |= getDimensionsOfPixel(*Call, Known);
  }
  return Dimensions;
}

static bool hasEffect(const BasicBlock &Block) {
  return any_of(Block, [](const Instruction &I) {
    return !I.isTerminator() && I.mayHaveSideEffects();
  });
}

/// Whether the least of all numbers of work-items, as a signed one, passes.
static bool isUpperLimit(Value &Condition, const Facts &Known) {
  const auto Tests = KGPU::getParts(Condition, KGPU::splitAnd);
  return Tests && all_of(*Tests, [&](const Value *Test) {
           ICmpInst::Predicate Predicate;
           const Value *A, *B;
           return match(Test, m_ICmp(Predicate, m_Value(A), m_Value(B))) &&
                  ((Predicate == ICmpInst::ICMP_SLT &&
                    getDimension(*A, Known)) ||
                   (Predicate == ICmpInst::ICMP_SGT &&
                    getDimension(*B, Known)));
         });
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
  /// Whether no loop has started its second iteration.
  bool IsFirst;
};
} // namespace

unsigned KGPU::getIndexedDimensions(const Function &F) {
  // What a function gets may differ by work-item.
  if (!isOpenclKernelFunction(F))
    return 0;
  const DominatorTree DT(const_cast<Function &>(F));
  const DataLayout &DL = F.getParent()->getDataLayout();
  unsigned Indexed = AllDimensions;
  /// What was left on any way to a block, idle or not, in first iterations or
  /// not.
  DenseMap<const BasicBlock *, std::array<std::array<unsigned, 2>, 2>> Before;
  SmallVector<Way, 16> Work = {{&F.getEntryBlock(), AllDimensions, true, true}};
  while (!Work.empty() && Indexed) {
    Way W = Work.pop_back_val();
    unsigned &Seen = Before[W.Block][W.IsFirst][W.IsIdle];
    W.Left &= ~Seen;
    Seen |= W.Left;
    const Facts Known{DL, W.IsFirst ? &DT : nullptr};
    if (W.Left)
      W.Left &= ~getDimensions(*W.Block, Known) & Indexed;
    if (!W.Left)
      continue;
    W.IsIdle &= !hasEffect(*W.Block);
    const Instruction *End = W.Block->getTerminator();
    if (isa<ReturnInst>(End) && !W.IsIdle)
      Indexed &= ~W.Left;
    const auto *Branch = dyn_cast<BranchInst>(End);
    const bool Chooses = Branch && Branch->isConditional();
    const bool IsLimited =
        Chooses && isUpperLimit(*Branch->getCondition(), Known);
    const Constant *Choice =
        Chooses ? getConstant(*Branch->getCondition(), Known) : nullptr;
    for (unsigned N = 0; N != End->getNumSuccessors(); ++N) {
      const BasicBlock *Next = End->getSuccessor(N);
      if (Choice && (N == 0 ? Choice->isNullValue() : Choice->isOneValue()))
        continue;
      Work.push_back({Next, W.Left,
                      W.IsIdle && (End->getNumSuccessors() == 1 || Choice ||
                                   (IsLimited && N == 1)),
                      W.IsFirst && !DT.dominates(Next, W.Block)});
    }
  }
  return Indexed;
}
