//===- RegisterHints.h - Wishes about where registers go --------*- C++ -*-===//
//
// Many instructions read or write several registers in a row. Selection gives
// them virtual registers with consecutive numbers and ties these into a vector
// by their allocation hints; the allocators honour the ties.
//
// A hint is a kind and a list. The first value of the list belongs to the kind:
// a packed VectorHint for the vector kinds, a physical register for RegConst,
// RegPref and RegFixed. Further values are registers of the same value, which
// LLVM's allocation order tries first.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_REGISTERHINTS_H
#define KCLC_CODEGEN_STATE_REGISTERHINTS_H

#include "llvm/CodeGen/MachineRegisterInfo.h"

namespace llvm {

struct KGPURI {
  enum Kind : unsigned {
    RegNone = 0,
    RegAgg = 1,   ///< An array that instructions index at run time.
    RegConst = 2, ///< One given register.
    RegMustVec = 3,
    RegOpMustVec = 4,
    RegIpMustVec = 5,
    RegMayVec = 6, ///< Consecutive registers only save an instruction.
    RegImg = 7,
    RegScalar = 8,
    RegPartofAgg = 9,
    RegMustVecUndone = 11,
    RegPref = 12,
    RegFixed = 13
  };

  /// "KGPURI::RegAgg" and so on; empty for a number without a name.
  static StringRef getKindName(unsigned K);
  /// Registers of these kinds must get consecutive physical registers.
  static bool isMustVec(unsigned K) {
    return K >= RegMustVec && K <= RegIpMustVec;
  }

  /// Whether \p Reg must stay the same register, as others lie around it.
  static bool isBound(const MachineRegisterInfo &MRI, Register Reg) {
    const unsigned K = getKind(MRI, Reg);
    return K == RegAgg || isMustVec(K);
  }

  /// The place of a register in its vector, as the hint's first value.
  struct VectorHint {
    static constexpr unsigned MaxLength = 256;

    unsigned NumFollowing = 0; ///< Registers of the vector after this one.
    unsigned Position = 0;     ///< Registers before it.
    unsigned LowestComponent = 0;
    unsigned Alignment = 0; ///< A code of two bits.

    VectorHint() = default;
    explicit VectorHint(unsigned Word)
        : NumFollowing(Word & 0xFF), Position(Word >> 8 & 0xFF),
          LowestComponent(Word >> 16 & 0xF), Alignment(Word >> 20 & 3) {}
    unsigned getWord() const {
      return NumFollowing | Position << 8 | LowestComponent << 16 |
             Alignment << 20;
    }
    unsigned getLength() const { return Position + NumFollowing + 1; }
  };

  static unsigned getKind(const MachineRegisterInfo &MRI, Register Reg) {
    return MRI.getRegAllocationHint(Reg).first;
  }
  /// The first value of the hint; 0 when there is none.
  static unsigned getHintWord(const MachineRegisterInfo &MRI, Register Reg) {
    return MRI.getRegAllocationHint(Reg).second;
  }

  /// Whether \p Reg belongs to a vector. Only then it has a vector hint.
  static bool isGroup(const MachineRegisterInfo &MRI, Register Reg) {
    unsigned K = getKind(MRI, Reg);
    return K == RegAgg || isMustVec(K) || K == RegMayVec;
  }
  static VectorHint getVectorHint(const MachineRegisterInfo &MRI,
                                  Register Reg) {
    return VectorHint(getHintWord(MRI, Reg));
  }

  /// Makes one vector of \p Count registers from \p First on, unless \p First
  /// is already tied to a vector or to a given register.
  static void setRegHint(MachineRegisterInfo &MRI, Register First, Kind K,
                         unsigned Count, unsigned LowestComponent = 0);
  /// Makes one vector of \p Count registers from \p First on with all that is
  /// tied to them, for an access that finds them by their distance from \p
  /// First.
  static void joinVector(MachineRegisterInfo &MRI, Register First,
                         unsigned Count);
  static void resetRegHint(MachineRegisterInfo &MRI, Register First,
                           unsigned Count);
  static void copyRegAllocationHint(MachineRegisterInfo &MRI, Register From,
                                    Register To);

  /// For a pass that replaces \p From by \p To: hands the hint on where it may
  /// move. False when \p From has to stay, because it belongs to its vector.
  static bool updateRegHint(Register From, Register To,
                            MachineRegisterInfo &MRI);
};

} // namespace llvm

#endif // KCLC_CODEGEN_STATE_REGISTERHINTS_H
