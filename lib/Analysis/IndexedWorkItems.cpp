//===- IndexedWorkItems.cpp - Dimensions whose global IDs index memory ----===//

#include "Analysis/IndexedWorkItems.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "IR/Metadata/Marks.h"
#include "IR/ValueSearch.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/GetElementPtrTypeIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

static constexpr unsigned NumDimensions = 3,
                          AllDimensions = (1 << NumDimensions) - 1,
                          SmallBits = 30;

namespace {
/// Properties of the path that reaches a block.
struct PathFacts {
  const DataLayout &DL;
  /// Null if a back edge has been taken.
  const DominatorTree *FirstIterations;
  /// Whether buffers may have more than 4 GB.
  bool LargeBuffers;
};
} // namespace

/// The initial value of an induction variable. Returns null if there are
/// several.
static const Value *getStartValue(const PHINode &Phi, const DominatorTree &DT) {
  const Value *Start = nullptr;
  for (const BasicBlock *Pred : Phi.blocks())
    if (!DT.dominates(Phi.getParent(), Pred)) {
      if (Start)
        return nullptr;
      Start = Phi.getIncomingValueForBlock(Pred);
    }
  return Start;
}

/// Returns null if \p V isn't constant. Induction variables are, on a path
/// without a back edge.
static Constant *getConstant(const Value &V, const PathFacts &Known,
                             unsigned Depth = 0) {
  constexpr unsigned MaxDepth = 4;
  if (isa<Constant>(V))
    return const_cast<Constant *>(cast<Constant>(&V));
  if (!Known.FirstIterations || Depth == MaxDepth)
    return nullptr;
  if (const auto *Phi = dyn_cast<PHINode>(&V)) {
    const Value *Start = getStartValue(*Phi, *Known.FirstIterations);
    return Start ? getConstant(*Start, Known, Depth + 1) : nullptr;
  }
  if (!isa<BinaryOperator, ICmpInst>(V))
    return nullptr;
  const auto &I = cast<Instruction>(V);
  // One constant operand may be enough, as in 0 * width.
  Value *Sides[2];
  for (const unsigned Side : {0, 1}) {
    Value *Operand = I.getOperand(Side);
    Constant *C = getConstant(*Operand, Known, Depth + 1);
    Sides[Side] = C ? C : Operand;
  }
  const auto *Compare = dyn_cast<ICmpInst>(&I);
  return dyn_cast_or_null<Constant>(
      Compare ? SimplifyICmpInst(Compare->getPredicate(), Sides[0], Sides[1],
                                 Known.DL)
              : SimplifyBinOp(I.getOpcode(), Sides[0], Sides[1], Known.DL));
}

static bool isSmallConstant(const Value &V, const PathFacts &Known) {
  const auto *C = dyn_cast_or_null<ConstantInt>(getConstant(V, Known));
  return C && C->getValue().isSignedIntN(SmallBits);
}

/// Strips extensions, small constant addends and constant factors from \p V.
/// None of them can turn a large value into a small one. Only looks through
/// operations that reverse the order of values if \p MayReverse is set.
static const Value &stripScaleAndOffset(const Value &V, const PathFacts &Known,
                                        bool MayReverse) {
  const Value *Count = &V, *X, *Y;
  const APInt *C;
  while (match(Count, m_ZExtOrSExt(m_Value(X))) ||
         (match(Count, m_Add(m_Value(X), m_Value(Y))) &&
          (isSmallConstant(*Y, Known) ||
           (std::swap(X, Y), isSmallConstant(*Y, Known)))) ||
         (((MayReverse && match(Count, m_Sub(m_APInt(C), m_Value(X)))) ||
           (match(Count, m_Or(m_Value(X), m_APInt(C))) &&
            MaskedValueIsZero(X, *C, Known.DL))) &&
          C->isSignedIntN(SmallBits)) ||
         (match(Count, m_NSWMul(m_Value(X), m_APInt(C))) &&
          (MayReverse || C->isNonNegative())) ||
         match(Count, m_NSWShl(m_Value(X), m_APInt(C))))
    Count = X;
  return *Count;
}

/// A bit for the dimension if \p Index is its global ID, scaled and offset by
/// constants; otherwise 0. Large IDs could cancel out in a sum of two, or with
/// a stride that may be 0.
static unsigned getDimension(const Value &Index, const PathFacts &Known,
                             bool MayReverse = true) {
  const auto *Call =
      dyn_cast<CallInst>(&stripScaleAndOffset(Index, Known, MayReverse));
  const auto *Dimension =
      Call && KGPU::getIntrinsicID(*Call) == Intrinsic::opencl_get_global_id
          ? dyn_cast<ConstantInt>(Call->getArgOperand(0))
          : nullptr;
  return Dimension && Dimension->getValue().ult(NumDimensions)
             ? 1u << Dimension->getZExtValue()
             : 0;
}

/// Whether a buffer in \p AddressSpace can have 2^31 elements of type \p T.
/// What an access reads doesn't matter, only what its index steps over.
static bool canHaveLargeIndex(Type *T, unsigned AddressSpace,
                              const PathFacts &Known) {
  return Known.DL.getPointerSize(AddressSpace) > 4 &&
         (Known.LargeBuffers || Known.DL.getTypeAllocSize(T) < 2);
}

/// The dimensions whose ID is an index of \p Pointer. Only looks through
/// inbounds GEPs, each of which stays within the object.
static unsigned getDimensions(const Value *Pointer, const PathFacts &Known) {
  // Avoids quadratic time if each of thousands of accesses is based on the one
  // before.
  constexpr unsigned MaxSteps = 64;
  unsigned Dimensions = 0, Steps = 0;
  while (const auto *Step = dyn_cast<Operator>(Pointer)) {
    if (++Steps > MaxSteps)
      return 0;
    const auto *GEP = dyn_cast<GEPOperator>(Step);
    if (GEP && GEP->isInBounds()) {
      for (auto I = gep_type_begin(GEP), E = gep_type_end(GEP); I != E; ++I)
        if (!canHaveLargeIndex(I.getIndexedType(),
                               GEP->getPointerAddressSpace(), Known))
          Dimensions |= getDimension(*I.getOperand(), Known);
    } else if (Step->getOpcode() != Instruction::BitCast) {
      return 0;
    }
    Pointer = Step->getOperand(0);
  }
  return isa<Argument, GlobalVariable>(Pointer) ? Dimensions : 0;
}

/// The dimensions whose ID is a coordinate of an image store. Stores outside of
/// an image have no effect.
static unsigned getDimensionsOfPixel(const CallInst &Call,
                                     const PathFacts &Known) {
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

/// The dimensions whose ID indexes memory or pixels that \p Block accesses.
static unsigned getDimensions(const BasicBlock &Block, const PathFacts &Known) {
  unsigned Dimensions = 0;
  for (const Instruction &I : Block) {
    if (const Value *Pointer = getLoadStorePointerOperand(&I))
      Dimensions |= getDimensions(Pointer, Known);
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

/// Whether \p Test is a signed upper bound of a global ID: negative IDs pass.
/// The bound must not depend on IDs: it could be negative if they are.
static bool isUpperLimit(const Value &Test, const PathFacts &Known) {
  ICmpInst::Predicate Predicate;
  const Value *Id, *Limit;
  if (!match(&Test, m_ICmp(Predicate, m_Value(Id), m_Value(Limit))))
    return false;
  if (Predicate == ICmpInst::ICMP_SGT)
    std::swap(Id, Limit);
  else if (Predicate != ICmpInst::ICMP_SLT)
    return false;
  return getDimension(*Id, Known, /*MayReverse=*/false) &&
         KGPU::acceptsSources(*Limit, [](const Value &V) {
           const auto *Call = dyn_cast<CallInst>(&V);
           return Call && KGPU::getIntrinsicID(*Call) ==
                              Intrinsic::opencl_get_global_id
                      ? KGPU::Verdict::Refused
                      : KGPU::Verdict::Open;
         });
}

/// Whether \p Condition is an upper limit, or the conjunction of several.
static bool hasOnlyUpperLimits(Value &Condition, const PathFacts &Known) {
  const auto Tests = KGPU::getParts(Condition, KGPU::splitAnd);
  return Tests && all_of(*Tests, [&](const Value *Test) {
           return isUpperLimit(*Test, Known);
         });
}

namespace {
/// A path from the entry to Block.
struct Path {
  const BasicBlock *Block;
  /// The dimensions whose ID hasn't been an index yet.
  unsigned Unproven;
  /// Whether these work-items had no effect, and only diverged by failing upper
  /// bounds. It doesn't matter how many they are.
  bool IsIdle;
  /// Whether the path has no back edge.
  bool InFirstIteration;
};
} // namespace

unsigned KGPU::getIndexedDimensions(const Function &F) {
  // Arguments of other functions may differ between work-items.
  if (!isOpenclKernelFunction(F))
    return 0;
  const DominatorTree DT(const_cast<Function &>(F));
  const DataLayout &DL = F.getParent()->getDataLayout();
  const bool LargeBuffers =
      F.getParent()->getNamedMetadata(KGPU::Mark::LargeBuffers);
  unsigned Indexed = AllDimensions;
  /// The unproven dimensions of all paths visited so far to a block, by
  /// InFirstIteration and IsIdle.
  DenseMap<const BasicBlock *, std::array<std::array<unsigned, 2>, 2>> Visited;
  SmallVector<Path, 16> Work = {
      {&F.getEntryBlock(), AllDimensions, true, true}};
  while (!Work.empty() && Indexed) {
    Path P = Work.pop_back_val();
    unsigned &Seen = Visited[P.Block][P.InFirstIteration][P.IsIdle];
    P.Unproven &= ~Seen;
    Seen |= P.Unproven;
    const PathFacts Known{DL, P.InFirstIteration ? &DT : nullptr, LargeBuffers};
    if (P.Unproven)
      P.Unproven &= ~getDimensions(*P.Block, Known) & Indexed;
    if (!P.Unproven)
      continue;
    P.IsIdle &= !hasEffect(*P.Block);
    const Instruction *End = P.Block->getTerminator();
    if (isa<ReturnInst>(End) && !P.IsIdle)
      Indexed &= ~P.Unproven;
    const auto *Branch = dyn_cast<BranchInst>(End);
    const bool IsConditional = Branch && Branch->isConditional();
    const bool IsLimited =
        IsConditional && hasOnlyUpperLimits(*Branch->getCondition(), Known);
    const Constant *KnownCondition =
        IsConditional ? getConstant(*Branch->getCondition(), Known) : nullptr;
    for (unsigned N = 0; N != End->getNumSuccessors(); ++N) {
      const BasicBlock *Next = End->getSuccessor(N);
      if (KnownCondition && (N == 0 ? KnownCondition->isNullValue()
                                    : KnownCondition->isOneValue()))
        continue;
      Work.push_back({Next, P.Unproven,
                      P.IsIdle && (End->getNumSuccessors() == 1 ||
                                   KnownCondition || (IsLimited && N == 1)),
                      P.InFirstIteration && !DT.dominates(Next, P.Block)});
    }
  }
  return Indexed;
}
