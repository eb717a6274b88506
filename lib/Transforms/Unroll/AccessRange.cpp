//===- AccessRange.cpp - Addresses that a loop accesses -------------------===//

#include "Transforms/Unroll/AccessRange.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/ScalarEvolutionExpander.h"

using namespace llvm;
using namespace llvm::PatternMatch;
using KGPU::AccessRange;

static constexpr unsigned LengthBits = 64;

namespace {
/// Sums up how far an address moves in the loops of a nest.
class RangeBuilder {
public:
  RangeBuilder(const Instruction &Access, const Loop &L, ScalarEvolution &SE)
      : Access(Access), L(L), SE(SE) {}

  /// Returns the lowest value of \p Address, or null.
  const SCEV *getLow(const SCEV *Address);
  /// The distance from there to the highest value; null if it may overflow. Has
  /// the type of an address if that is known to be enough.
  const SCEV *getLength(Type &Address);

private:
  const SCEV *getLowOfSum(const SCEV *Address);
  void addTerms(const SCEV *S, const SCEV *Factor,
                SmallVectorImpl<const SCEV *> &Terms);
  bool isCovered(const Loop &Around, const SCEV &Step, const SCEV &Count) const;

  const Instruction &Access;
  const Loop &L;
  ScalarEvolution &SE;
  /// The distances that the address moves in each loop, and how often.
  SmallVector<std::pair<const SCEV *, const SCEV *>, 4> Moves;
  APInt MaxLength = APInt(4 * LengthBits, 0);
  bool IsCovered = true;
};
} // namespace

/// Whether the loop accesses all addresses that it computes, so that the length
/// is less than that of the address space. Long steps could wrap between
/// buffers of 2 GB each. A loop that overwrites its limit may end early, so
/// that limits that were loaded just before it prove nothing.
bool RangeBuilder::isCovered(const Loop &Around, const SCEV &Step,
                             const SCEV &Count) const {
  constexpr uint64_t MaxStep = 4096;
  const auto IsLoaded = [this](const SCEV *S) {
    const auto *Unknown = dyn_cast<SCEVUnknown>(S);
    const auto *Load =
        Unknown ? dyn_cast<LoadInst>(Unknown->getValue()) : nullptr;
    return Load && Load->getParent() == L.getLoopPreheader();
  };
  const BasicBlock *Latch = Around.getLoopLatch();
  return Latch && Latch == Around.getExitingBlock() &&
         (Access.getParent() == Latch || Around.getNumBlocks() == 1) &&
         (SE.getTypeSizeInBits(Step.getType()) == LengthBits ||
          SE.getUnsignedRangeMax(&Step).ule(MaxStep)) &&
         !SCEVExprContains(&Count, IsLoaded);
}

/// The terms of a sum that InstCombine has replaced with `or` or a funnel
/// shift, since no bit overlaps; empty for anything else.
static SmallVector<const SCEV *, 2>
getDisjointTerms(Value &V, const DataLayout &DL, ScalarEvolution &SE) {
  Value *X, *Y;
  const APInt *Left;
  if (match(&V, m_Or(m_Value(X), m_Value(Y))) && haveNoCommonBitsSet(X, Y, DL))
    return {SE.getSCEV(X), SE.getSCEV(Y)};
  if (!match(&V, m_FShl(m_Value(X), m_Value(Y), m_APInt(Left))) ||
      Left->isZero() || Left->uge(Left->getBitWidth()))
    return {};
  const unsigned Bits = Left->getBitWidth(), N = Left->getZExtValue();
  const auto GetPowerOf2 = [&](unsigned Bit) {
    return SE.getConstant(APInt::getOneBitSet(Bits, Bit));
  };
  return {SE.getMulExpr(SE.getSCEV(X), GetPowerOf2(N)),
          SE.getUDivExpr(SE.getSCEV(Y), GetPowerOf2(Bits - N))};
}

/// Adds the terms of \p Factor * \p S to \p Terms.
void RangeBuilder::addTerms(const SCEV *S, const SCEV *Factor,
                            SmallVectorImpl<const SCEV *> &Terms) {
  const auto *Product = dyn_cast<SCEVMulExpr>(S);
  if (const auto *Sum = dyn_cast<SCEVAddExpr>(S)) {
    for (const SCEV *Term : Sum->operands())
      addTerms(Term, Factor, Terms);
    return;
  }
  if (Product && Product->getNumOperands() == 2 &&
      isa<SCEVConstant>(Product->getOperand(0)))
    return addTerms(Product->getOperand(1),
                    SE.getMulExpr(Factor, Product->getOperand(0)), Terms);
  constexpr unsigned MaxTerms = 8;
  // The extension of a sum without carries is the sum of the extensions.
  const auto *Extension = dyn_cast<SCEVIntegralCastExpr>(S);
  const auto *Unknown =
      dyn_cast<SCEVUnknown>(Extension ? Extension->getOperand() : S);
  const auto Parts =
      Unknown && !SE.isLoopInvariant(S, &L) && Terms.size() < MaxTerms
          ? getDisjointTerms(*Unknown->getValue(),
                             Access.getModule()->getDataLayout(), SE)
          : SmallVector<const SCEV *, 2>();
  for (const SCEV *Part : Parts)
    addTerms(isa<SCEVSignExtendExpr>(S)
                 ? SE.getSignExtendExpr(Part, S->getType())
                 : SE.getTruncateOrZeroExtend(Part, S->getType()),
             Factor, Terms);
  if (Parts.empty())
    Terms.push_back(SE.getMulExpr(Factor, S));
}

/// Terms whose range is known can be unpredictable, such as an index that is a
/// byte of another buffer.
const SCEV *RangeBuilder::getLowOfSum(const SCEV *Address) {
  constexpr uint64_t MaxRange = 1 << 16;
  SmallVector<const SCEV *, 4> Terms;
  addTerms(Address, SE.getOne(Address->getType()), Terms);
  for (const SCEV *&Term : Terms) {
    const APInt Min = SE.getUnsignedRangeMin(Term),
                Range = SE.getUnsignedRangeMax(Term) - Min;
    if (SE.isLoopInvariant(Term, &L))
      continue;
    if (isa<SCEVAddRecExpr>(Term) || Range.ugt(MaxRange)) {
      if (!isa<SCEVAddRecExpr>(Term) || !(Term = getLow(Term)))
        return nullptr;
      continue;
    }
    Term = SE.getConstant(Min);
    Moves.push_back({SE.getConstant(Range), SE.getOne(Address->getType())});
    MaxLength += Range.zext(MaxLength.getBitWidth());
    IsCovered = false;
  }
  return SE.getAddExpr(Terms);
}

const SCEV *RangeBuilder::getLow(const SCEV *Address) {
  if (SE.isLoopInvariant(Address, &L))
    return Address;
  const auto *Moving = dyn_cast<SCEVAddRecExpr>(Address);
  if (!Moving)
    return getLowOfSum(Address);
  if (!Moving->isAffine() || !L.contains(Moving->getLoop()))
    return nullptr;
  const SCEV *Step = Moving->getStepRecurrence(SE),
             *Count = SE.getBackedgeTakenCount(Moving->getLoop());
  if (isa<SCEVCouldNotCompute>(Count) || !SE.isLoopInvariant(Step, &L) ||
      !SE.isLoopInvariant(Count, &L) ||
      SE.getTypeSizeInBits(Count->getType()) > LengthBits)
    return nullptr;
  const SCEV *Low = getLow(Moving->getStart());
  if (!Low)
    return nullptr;
  const SCEV *Down = SE.getSMinExpr(Step, SE.getZero(Step->getType())),
             *Distance = SE.getAbsExpr(Step, /*IsNSW=*/false);
  Moves.push_back({Distance, Count});
  MaxLength += SE.getUnsignedRangeMax(Distance).zext(MaxLength.getBitWidth()) *
               SE.getUnsignedRangeMax(Count).zext(MaxLength.getBitWidth());
  IsCovered &= isCovered(*Moving->getLoop(), *Distance, *Count);
  return SE.getAddExpr(Low, SE.getMulExpr(Down, SE.getTruncateOrZeroExtend(
                                                    Count, Down->getType())));
}

const SCEV *RangeBuilder::getLength(Type &Address) {
  // Leaves space for the sizes of two accesses.
  constexpr uint64_t MaxSize = 4096;
  Type *Wide = Type::getIntNTy(SE.getContext(), LengthBits);
  const auto Fits = [this](const Type &T) {
    return MaxLength.ule(APInt::getMaxValue(T.getIntegerBitWidth())
                             .zext(MaxLength.getBitWidth()) -
                         MaxSize);
  };
  if (!IsCovered && !Fits(*Wide))
    return nullptr;
  Type *T = IsCovered || Fits(Address) ? &Address : Wide;
  const SCEV *Length = SE.getZero(T);
  for (const auto &[Distance, Count] : Moves)
    Length = SE.getAddExpr(Length,
                           SE.getMulExpr(SE.getNoopOrZeroExtend(Distance, T),
                                         SE.getTruncateOrZeroExtend(Count, T)));
  return Length;
}

Optional<AccessRange> AccessRange::get(const Instruction &Access, const Loop &L,
                                       ScalarEvolution &SE) {
  auto *Pointer = const_cast<Value *>(getLoadStorePointerOperand(&Access));
  const DataLayout &DL = Access.getModule()->getDataLayout();
  Type *T = DL.getIntPtrType(Pointer->getType());
  const SCEV *Address = SE.getPtrToIntExpr(SE.getSCEV(Pointer), T);
  if (isa<SCEVCouldNotCompute>(Address))
    return None;
  RangeBuilder Range(Access, L, SE);
  const SCEV *Low = Range.getLow(Address);
  const SCEV *Length = Low ? Range.getLength(*T) : nullptr;
  if (!Length || !isSafeToExpand(Low, SE) || !isSafeToExpand(Length, SE))
    return None;
  return AccessRange{Low, Length,
                     DL.getTypeStoreSize(
                         getLoadStoreType(const_cast<Instruction *>(&Access)))};
}

bool AccessRange::merge(const AccessRange &Other, ScalarEvolution &SE) {
  constexpr uint64_t MaxDistance = 1024;
  if (Length != Other.Length || Low->getType() != Other.Low->getType())
    return false;
  const auto *Distance =
      dyn_cast<SCEVConstant>(SE.getMinusSCEV(Other.Low, Low));
  if (!Distance || Distance->getAPInt().abs().ugt(MaxDistance))
    return false;
  const int64_t Offset = Distance->getAPInt().getSExtValue();
  const int64_t End = std::max<int64_t>(Size, Offset + Other.Size);
  if (Offset < 0)
    Low = Other.Low;
  Size = End - std::min<int64_t>(Offset, 0);
  return true;
}

/// Emits a comparison that is true if \p To is inside of \p Range, or less than
/// \p Before bytes before it.
static Value *createTest(const AccessRange &Range, const SCEV *To,
                         uint64_t Before, SCEVExpander &Expander,
                         Instruction &InsertPt, ScalarEvolution &SE) {
  Type *Wide = Range.Length->getType();
  const SCEV *Distance = SE.getAddExpr(SE.getMinusSCEV(To, Range.Low),
                                       SE.getConstant(To->getType(), Before));
  const SCEV *End =
      SE.getAddExpr(Range.Length, SE.getConstant(Wide, Range.Size + Before));
  return IRBuilder<>(&InsertPt).CreateICmpULT(
      Expander.expandCodeFor(SE.getNoopOrZeroExtend(Distance, Wide), Wide,
                             &InsertPt),
      Expander.expandCodeFor(End, Wide, &InsertPt), "overlap");
}

Value *AccessRange::createOverlap(const AccessRange &Other,
                                  SCEVExpander &Expander, Instruction &InsertPt,
                                  ScalarEvolution &SE) const {
  // One comparison is enough for a variable. The sum of two lengths could
  // overflow.
  if (Other.Length->isZero())
    return createTest(*this, Other.Low, Other.Size - 1, Expander, InsertPt, SE);
  if (Length->isZero())
    return createTest(Other, Low, Size - 1, Expander, InsertPt, SE);
  Value *IsAfter = createTest(*this, Other.Low, 0, Expander, InsertPt, SE),
        *IsBefore = createTest(Other, Low, 0, Expander, InsertPt, SE);
  return IRBuilder<>(&InsertPt).CreateOr(IsAfter, IsBefore);
}
