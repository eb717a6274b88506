//===- ModifierWord.h - What an instruction carries besides operands ------===//
//
// Nearly every instruction has, as its last explicit operand, a 64-bit
// immediate with its modifiers. Selection makes it, the late passes add waits,
// repeats and join points, the encoder turns it into bits of the instruction
// word. Bits that are free here may still have a private meaning between two
// passes: do not use them for anything new.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_MODIFIERWORD_H
#define KCLC_CODEGEN_TARGET_MODIFIERWORD_H

#include "Support/BitField.h"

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
  static constexpr BitField Shr{10}; ///< the sum's high bits are used
  static constexpr BitField Sat{11};
  static constexpr BitField Sync{12};      ///< (sy)
  static constexpr BitField SyncShort{13}; ///< (ss)
  /// The source's register advances with every repetition.
  static constexpr BitField SrcRpt[3] = {{14}, {15}, {16}};
  /// ALU instructions without a repeat: idle slots that follow.
  static constexpr BitField Nop{14, 2};
  static constexpr BitField Rpt{17, 3};
  static constexpr BitField Unlock{20};
  static constexpr BitField JoinPoint{21};
  static constexpr BitField Keep{22}; ///< not to be deleted as dead
  static constexpr BitField PredicateResult{24};
  static constexpr BitField Rounding{25, 2}; ///< moves: 1 even, 2 up, 3 down
  static constexpr BitField NopFlags[3] = {{28}, {29}, {30}};
  /// Textures: Rpt, not WriteMask, has the components x to z that are written.
  static constexpr BitField MaskInRpt{29};
  static constexpr BitField ByteInHalf{29}; ///< textures: results are bytes
  static constexpr BitField ByteInFull{30};
  static constexpr BitField RenderTarget{29};     ///< ALIAS
  static constexpr BitField AliasFlag{30};        ///< ALIAS
  static constexpr BitField WavePairSplit{29, 2}; ///< branches
  static constexpr BitField AtomicFlag{30};
  static constexpr BitField EndOfBaryInput{31}; ///< no more inputs are needed
  static constexpr BitField SyncAfter{32};      ///< what follows needs (sy)
  static constexpr BitField Uniformity{33, 2};
  static constexpr BitField TypedAccess{35}; ///< buffers of DirectX programs
  static constexpr BitField RelAddrRange{37, 7};
  static constexpr BitField ImmFull{44}; ///< a local-memory operand is 32 bits
  static constexpr BitField UniformPredicate{47};
  static constexpr BitField EndOfShader{47}; ///< NOP: (eostsc)
  static constexpr BitField TexPredicate{48};
  static constexpr BitField DataCacheClean{50};
};

#endif // KCLC_CODEGEN_TARGET_MODIFIERWORD_H
