//===- CountedBits.cpp - Population counts by sums of masked parts --------===//

#include "Transforms/Idioms/CountedBits.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
/// Goes from the last sum to the number whose bits are counted. In each step,
/// every group of bits has the sum of its two halves.
class CountMatcher {
public:
  CountMatcher(const DataLayout &DL, Value *Sum)
      : DL(DL), Width(Sum->getType()->getIntegerBitWidth()), Sums(Sum) {}

  /// The number whose bits the sum counts; null for any other sum. Of the
  /// count, the sum has at least the low \p Needed bits.
  Value *findCounted(unsigned Needed);

private:
  struct MaskedHalf {
    Value *Masked;
    const APInt *Mask;
    bool IsUpper;
  };

  unsigned getKeptBits(Value *Masked, const APInt &Mask, unsigned Group,
                       unsigned Largest) const;
  unsigned skipLastSums();
  bool useHalves(unsigned Half, ArrayRef<MaskedHalf> Masked);
  bool skipSums(unsigned Half);

  const DataLayout &DL;
  const unsigned Width;
  Value *Sums;
  /// The low bits of each group that later sums use, and the largest number
  /// that these make in a group before the next mask.
  unsigned Used = 0, Largest = 0;
};
} // namespace

/// How many low bits of each group \p Mask keeps; 0 if it cuts sums up to \p
/// Largest. The optimiser leaves bits out of a mask that are always 0.
unsigned CountMatcher::getKeptBits(Value *Masked, const APInt &Mask,
                                   unsigned Group, unsigned Largest) const {
  const APInt Sum = APInt::getLowBitsSet(Group, Log2_32(Largest) + 1);
  const APInt Lost = APInt::getSplat(Width, Sum) & ~Mask;
  if (!Lost.isZero() && !MaskedValueIsZero(Masked, Lost, DL))
    return 0;
  unsigned Kept = 0;
  for (unsigned Start = 0; Start != Width; Start += Group)
    Kept = std::max(Kept, Mask.extractBits(Group, Start).getActiveBits());
  return Kept;
}

/// The last sums need no masks, in any order, where even the whole count fits
/// into a group: none carries into the next one, and the lowest is right.
/// Returns the bits of a group in front of them, 0 if some sums are missing.
unsigned CountMatcher::skipLastSums() {
  uint64_t Shifts = 0, Group = Width;
  Value *X;
  const APInt *Shift;
  while (
      match(Sums, m_c_Add(m_Value(X), m_LShr(m_Deferred(X), m_APInt(Shift)))) &&
      Shift->ult(Width) && Shift->isPowerOf2() &&
      !(Shifts & Shift->getZExtValue())) {
    Shifts |= Shift->getZExtValue();
    Group = std::min(Group, Shift->getZExtValue());
    Sums = X;
  }
  return Shifts == Width - Group && Log2_32(Width) < Group ? Group : 0;
}

/// Notes what a sum uses of its halves, of which some may have no mask. Then
/// the groups need room for all later sums: none carries into the next group.
bool CountMatcher::useHalves(unsigned Half, ArrayRef<MaskedHalf> Masked) {
  if (Masked.size() == 2) {
    Used = 0;
    Largest = Half;
  } else if (Used > Half || Log2_32(Largest) >= Half) {
    // Nothing is above the last half.
    if (2 * Half != Width || Masked.empty() || Masked[0].IsUpper)
      return false;
    Used = Largest = Half;
  }
  for (const MaskedHalf &M : Masked) {
    const unsigned Kept = getKeptBits(M.Masked, *M.Mask, 2 * Half, Half);
    if (!Kept || Kept > Half)
      return false;
    Used = std::max(Used, Kept);
  }
  return true;
}

/// Goes from sums to the value that has their summands as halves of groups.
bool CountMatcher::skipSums(unsigned Half) {
  Value *X, *Upper, *Lower;
  const APInt *Mask;
  const auto Shifted =
      m_CombineAnd(m_Value(Upper), m_LShr(m_Value(X), m_SpecificInt(Half)));
  const auto MaskedUpper = m_And(Shifted, m_APInt(Mask));
  // 2 * a + b - a is the sum of two bits.
  if (Half == 1 && match(Sums, m_Sub(m_Value(Lower), MaskedUpper))) {
    Sums = X;
    return X == Lower && getKeptBits(Upper, *Mask, 2, 1) == 1;
  }
  if (match(Sums, m_And(m_Value(X), m_APInt(Mask)))) {
    Used = getKeptBits(X, *Mask, 2 * Half, 2 * Half);
    Largest = 2 * Half;
    Sums = X;
    if (!Used)
      return false;
  }
  SmallVector<MaskedHalf, 2> Masked;
  if (match(Sums, m_c_Add(MaskedUpper, m_Value(Lower))))
    Masked.push_back({Upper, Mask, /*IsUpper=*/true});
  else if (!match(Sums, m_c_Add(Shifted, m_Value(Lower))))
    return false;
  if (match(Lower, m_And(m_Specific(X), m_APInt(Mask))))
    Masked.push_back({X, Mask, /*IsUpper=*/false});
  else if (Lower != X)
    return false;
  Sums = X;
  return useHalves(Half, Masked);
}

Value *CountMatcher::findCounted(unsigned Needed) {
  unsigned Group = skipLastSums();
  if (!Group || Needed > Group)
    return nullptr;
  Used = Needed;
  Largest = Width;
  for (; Group > 1; Group /= 2)
    if (!skipSums(Group / 2))
      return nullptr;
  return Sums;
}

/// An instruction that counts the bits that \p Sum counts.
static Value *countBits(IRBuilder<> &B, const Instruction &Last, Value *Sum,
                        unsigned Needed) {
  const unsigned Width = Sum->getType()->getScalarSizeInBits();
  if (!Sum->getType()->isIntegerTy() || !isPowerOf2_32(Width) || Width < 8)
    return nullptr;
  Value *Counted =
      CountMatcher(Last.getModule()->getDataLayout(), Sum).findCounted(Needed);
  return Counted ? B.CreateUnaryIntrinsic(Intrinsic::ctpop, Counted) : nullptr;
}

Value *KGPU::rewriteCountedBits(Instruction &Last) {
  IRBuilder<> B(&Last);
  const unsigned Width = Last.getType()->getScalarSizeInBits();
  Value *Sum;
  const APInt *Mask;
  if (Last.getOpcode() == Instruction::Add)
    return countBits(B, Last, &Last, Width);
  // Others that use all of the sum would keep its steps.
  if (match(&Last, m_Trunc(m_OneUse(m_Value(Sum))))) {
    Value *Count = countBits(B, Last, Sum, Width);
    return Count ? B.CreateTrunc(Count, Last.getType()) : nullptr;
  }
  if (match(&Last, m_And(m_OneUse(m_CombineOr(m_Trunc(m_OneUse(m_Value(Sum))),
                                              m_Value(Sum))),
                         m_APInt(Mask)))) {
    Value *Count = countBits(B, Last, Sum, Mask->getActiveBits());
    return Count ? B.CreateAnd(B.CreateTrunc(Count, Last.getType()),
                               ConstantInt::get(Last.getType(), *Mask))
                 : nullptr;
  }
  return nullptr;
}
