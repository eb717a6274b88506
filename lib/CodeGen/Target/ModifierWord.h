//===- ModifierWord.h - Modifiers of machine instructions -------*- C++ -*-===//
//
// Names the bits of the modifier word, a 64-bit immediate that is the last
// explicit operand of nearly every machine instruction. It contains the write
// mask, negations of sources, rounding, repeat count, waits and the like.
// Selection creates it, late passes add waits, repeat counts and join points,
// and the encoder converts it to bits of the instruction word.
//
// The meaning of some bits depends on the instruction. These have several
// names.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_MODIFIERWORD_H
#define KCLC_CODEGEN_TARGET_MODIFIERWORD_H

#include "Support/BitField.h"
#include <type_traits>

/// One bit of a modifier word. In expressions it converts to its mask:
/// Mod::Default | Mod::Sync.
struct ModifierBit : BitField {
  constexpr explicit ModifierBit(uint8_t Bit) : BitField{Bit} {}
  /// Only to uint64_t: narrower types would lose the high bits.
  template <typename T,
            typename = std::enable_if_t<std::is_same<T, uint64_t>::value>>
  constexpr operator T() const {
    return mask();
  }
  friend constexpr uint64_t operator|(ModifierBit A, ModifierBit B) {
    return A.mask() | B.mask();
  }
};

struct KGPUInstrOprndMod {
  /// Source modifiers. On branches, Negate inverts the condition.
  enum srcModifiers : unsigned {
    None = 0,
    Negate = 1,
    Absolute = 2,
    AbsoluteThenNegate = 3,
  };

  static constexpr BitField WriteMask{0, 4}; ///< textures: components x to w
  static constexpr BitField SrcMod[3] = {{4, 2}, {6, 2}, {8, 2}};
  static constexpr ModifierBit Shr{10}; ///< halving addition and subtraction
  static constexpr ModifierBit Sat{11};
  static constexpr ModifierBit Sync{12};      ///< (sy)
  static constexpr ModifierBit SyncShort{13}; ///< (ss)
  /// Each repetition reads the next register of the source.
  static constexpr BitField SrcRpt[3] = {{14}, {15}, {16}};
  /// ALU instructions without a repeat count: idle cycles after them.
  static constexpr BitField Nop{14, 2};
  static constexpr BitField Rpt{17, 3};
  static constexpr ModifierBit Unlock{20};
  static constexpr ModifierBit JoinPoint{21};
  static constexpr ModifierBit Keep{22}; ///< not to be deleted as dead
  static constexpr ModifierBit PredicateResult{24};
  static constexpr BitField Rounding{25, 2}; ///< moves: 1 even, 2 up, 3 down
  static constexpr BitField NopFlags[3] = {{28}, {29}, {30}};
  /// Samples: returns four words of feedback, for the step number in Rpt.
  static constexpr ModifierBit Feedback{29};
  /// Textures: the results are bytes, in half or in full registers.
  static constexpr ModifierBit ByteInHalf{29};
  static constexpr ModifierBit ByteInFull{30};
  static constexpr ModifierBit RenderTarget{29};  ///< ALIAS
  static constexpr ModifierBit AliasFlag{30};     ///< ALIAS
  static constexpr BitField WavePairSplit{29, 2}; ///< branches
  static constexpr ModifierBit AtomicFlag{30};
  static constexpr ModifierBit EndOfBaryInput{
      31};                                    ///< last read of shader inputs
  static constexpr ModifierBit SyncAfter{32}; ///< next instruction needs (sy)
  static constexpr BitField Uniformity{33, 2};
  static constexpr ModifierBit TypedAccess{35}; ///< buffers of DirectX programs
  static constexpr ModifierBit FirstLane{
      36}; ///< moves: to a uniform register, from the first active lane
  static constexpr BitField RelAddrRange{37, 7};
  static constexpr ModifierBit ImmFull{
      44}; ///< a local-memory operand has 32 bits
  static constexpr ModifierBit UniformPredicate{47};
  static constexpr ModifierBit EndOfShader{47};    ///< NOP: (eostsc)
  static constexpr ModifierBit DataCacheClean{50}; ///< fence after a clean

  // Bits that only passes of the code generator use.

  /// The result is converted to the other precision.
  static constexpr ModifierBit DestConvert{23};
  /// The result is part of an address.
  static constexpr ModifierBit AddressArithmetic{29};
  /// Whether a load from local memory becomes a broadcast operand, as specified
  /// by an attribute of the variable. 0 and 1: the compiler decides.
  static constexpr BitField BroadcastClass{45, 2};

  // Common modifier words and field values.

  /// Writes the first component, without any modifier.
  static constexpr uint64_t Default = WriteMask.of(1);
  static constexpr uint64_t AllComponents = WriteMask.of(15);
  static constexpr uint64_t Neg0 = SrcMod[0].of(Negate);
  static constexpr uint64_t Neg1 = SrcMod[1].of(Negate);
  static constexpr uint64_t Neg2 = SrcMod[2].of(Negate);
  static constexpr uint64_t Abs0 = SrcMod[0].of(Absolute);
  static constexpr uint64_t Abs1 = SrcMod[1].of(Absolute);
  static constexpr uint64_t RoundEven = Rounding.of(1);
  static constexpr uint64_t RoundUp = Rounding.of(2);
  static constexpr uint64_t RoundDown = Rounding.of(3);
  static constexpr uint64_t UniformInWave = Uniformity.of(2);
  static constexpr uint64_t UniformInDispatch = Uniformity.of(3);
  static constexpr uint64_t AlwaysBroadcast = BroadcastClass.of(2);
  static constexpr uint64_t NeverBroadcast = BroadcastClass.of(3);
  /// On an atomic operation that the GPU's cache may perform.
  static constexpr uint64_t GPUMemoryLayer = Shr;
  /// On a comparison that writes a predicate.
  static constexpr uint64_t NegatePredicate = Sat;
  /// On a store of more than one component.
  static constexpr uint64_t MultiComponent = SrcRpt[0].of(1);
  /// On UMAD32 and UADDH: select the halves of the factors that are multiplied,
  /// and the shift of the result.
  static constexpr uint64_t HighA = Neg0 | Neg2, HighB = Neg1;

  static constexpr uint64_t swapSources01(uint64_t Word) {
    return (Word & ~(SrcMod[0].mask() | SrcMod[1].mask())) |
           SrcMod[0].of(SrcMod[1].get(Word)) |
           SrcMod[1].of(SrcMod[0].get(Word));
  }
};

using Mod = KGPUInstrOprndMod;

#endif // KCLC_CODEGEN_TARGET_MODIFIERWORD_H
