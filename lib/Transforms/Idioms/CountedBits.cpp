//===- CountedBits.cpp - Recognise population counts ----------------------===//

#include "Transforms/Idioms/CountedBits.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
/// Follows the additions back from the last one to the integer whose bits are
/// counted. In each step, every group of bits contains the sum of its two
/// halves.
class CountMatcher {
public:
  CountMatcher(const DataLayout &DL, Value *Sum)
      : DL(DL), Width(Sum->getType()->getIntegerBitWidth()), Current(Sum) {}

  /// Returns the integer whose bits the sum counts, or null. Only the low
  /// \p Needed bits of the sum have to be the count.
  Value *findSource(unsigned Needed);

private:
  struct MaskedHalf {
    Value *Masked;
    const APInt *Mask;
    bool IsUpper;
  };

  unsigned getPreservedBits(Value *Masked, const APInt &Mask, unsigned Group,
                            unsigned Largest) const;
  unsigned skipUnmaskedAdds();
  bool checkHalves(unsigned Half, ArrayRef<MaskedHalf> Masked);
  bool matchAdds(unsigned Half);

  const DataLayout &DL;
  const unsigned Width;
  Value *Current;
  /// The number of low bits in each group that later additions use, and the
  /// largest sum that these can lead to in a group before the next mask.
  unsigned Used = 0, Largest = 0;
};
} // namespace

/// The number of low bits of each group that \p Mask preserves. Returns 0 if it
/// clears bits of sums up to \p Largest, unless these are known to be 0:
/// instruction combining removes such bits from masks.
unsigned CountMatcher::getPreservedBits(Value *Masked, const APInt &Mask,
                                        unsigned Group,
                                        unsigned Largest) const {
  const APInt Sum = APInt::getLowBitsSet(Group, Log2_32(Largest) + 1);
  const APInt Cleared = APInt::getSplat(Width, Sum) & ~Mask;
  if (!Cleared.isZero() && !MaskedValueIsZero(Masked, Cleared, DL))
    return 0;
  unsigned Preserved = 0;
  for (unsigned Start = 0; Start != Width; Start += Group)
    Preserved =
        std::max(Preserved, Mask.extractBits(Group, Start).getActiveBits());
  return Preserved;
}

/// The last additions need no masks if a group has enough bits for the whole
/// count: nothing carries into the next group, and the lowest group has the
/// result. Their order doesn't matter. Returns the size of the groups before
/// them, or 0 if an addition is missing.
unsigned CountMatcher::skipUnmaskedAdds() {
  uint64_t Shifts = 0, Group = Width;
  Value *X;
  const APInt *Shift;
  while (match(Current,
               m_c_Add(m_Value(X), m_LShr(m_Deferred(X), m_APInt(Shift)))) &&
         Shift->ult(Width) && Shift->isPowerOf2() &&
         !(Shifts & Shift->getZExtValue())) {
    Shifts |= Shift->getZExtValue();
    Group = std::min(Group, Shift->getZExtValue());
    Current = X;
  }
  return Shifts == Width - Group && Log2_32(Width) < Group ? Group : 0;
}

/// Checks the masks of the two halves that are added. Without a mask for one of
/// them, the groups need enough bits for all later sums, so that nothing
/// carries into the next group.
bool CountMatcher::checkHalves(unsigned Half, ArrayRef<MaskedHalf> Masked) {
  if (Masked.size() == 2) {
    Used = 0;
    Largest = Half;
  } else if (Used > Half || Log2_32(Largest) >= Half) {
    // The upper half of the only group needs no mask, since it has no bits
    // above it.
    if (2 * Half != Width || Masked.empty() || Masked[0].IsUpper)
      return false;
    Used = Largest = Half;
  }
  for (const MaskedHalf &M : Masked) {
    const unsigned Preserved =
        getPreservedBits(M.Masked, *M.Mask, 2 * Half, Half);
    if (!Preserved || Preserved > Half)
      return false;
    Used = std::max(Used, Preserved);
  }
  return true;
}

/// Matches the additions of one step, and continues with their operand.
bool CountMatcher::matchAdds(unsigned Half) {
  Value *X, *Upper, *Lower;
  const APInt *Mask;
  const auto Shifted =
      m_CombineAnd(m_Value(Upper), m_LShr(m_Value(X), m_SpecificInt(Half)));
  const auto MaskedUpper = m_And(Shifted, m_APInt(Mask));
  // For pairs of bits, x - (x >> 1 & 0x5555...) is 2 * a + b - a.
  if (Half == 1 && match(Current, m_Sub(m_Value(Lower), MaskedUpper))) {
    Current = X;
    return X == Lower && getPreservedBits(Upper, *Mask, 2, 1) == 1;
  }
  if (match(Current, m_And(m_Value(X), m_APInt(Mask)))) {
    Used = getPreservedBits(X, *Mask, 2 * Half, 2 * Half);
    Largest = 2 * Half;
    Current = X;
    if (!Used)
      return false;
  }
  SmallVector<MaskedHalf, 2> Masked;
  if (match(Current, m_c_Add(MaskedUpper, m_Value(Lower))))
    Masked.push_back({Upper, Mask, /*IsUpper=*/true});
  else if (!match(Current, m_c_Add(Shifted, m_Value(Lower))))
    return false;
  if (match(Lower, m_And(m_Specific(X), m_APInt(Mask))))
    Masked.push_back({X, Mask, /*IsUpper=*/false});
  else if (Lower != X)
    return false;
  Current = X;
  return checkHalves(Half, Masked);
}

Value *CountMatcher::findSource(unsigned Needed) {
  unsigned Group = skipUnmaskedAdds();
  if (!Group || Needed > Group)
    return nullptr;
  Used = Needed;
  Largest = Width;
  for (; Group > 1; Group /= 2)
    if (!matchAdds(Group / 2))
      return nullptr;
  return Current;
}

/// Inserts a ctpop if \p Sum counts bits, and returns it; null otherwise.
static Value *countBits(IRBuilder<> &B, const Instruction &Last, Value *Sum,
                        unsigned Needed) {
  const unsigned Width = Sum->getType()->getScalarSizeInBits();
  if (!Sum->getType()->isIntegerTy() || !isPowerOf2_32(Width) || Width < 8)
    return nullptr;
  Value *Source =
      CountMatcher(Last.getModule()->getDataLayout(), Sum).findSource(Needed);
  return Source ? B.CreateUnaryIntrinsic(Intrinsic::ctpop, Source) : nullptr;
}

Value *KGPU::rewriteCountedBits(Instruction &Last) {
  IRBuilder<> B(&Last);
  const unsigned Width = Last.getType()->getScalarSizeInBits();
  Value *Sum;
  const APInt *Mask;
  if (Last.getOpcode() == Instruction::Add)
    return countBits(B, Last, &Last, Width);
  // With other users, the additions would remain.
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
