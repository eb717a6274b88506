//===- RegisterHints.h - Hints for consecutive and fixed registers --------===//
//
// Many instructions read or write several consecutive registers. Instruction
// selection creates virtual registers with consecutive numbers for them, and
// gives these allocation hints that tie them into a vector:
//
//   %5 to %8, loaded by one instruction, can become r2.x to r2.w.
//
// LLVM's allocation hints are preferences. Here, some kinds of hints are
// constraints that the allocators have to satisfy:
//
// - RegMustVec, RegOpMustVec and RegIpMustVec: the registers of the vector have
//   to be consecutive.
// - RegConst: the register has to be a certain physical register.
//
// RegMayVec is a preference: it saves instructions if the registers of the
// vector are consecutive.
//
// A hint consists of a kind and a list of values. For these kinds, the first
// value is the position in the vector (VectorHint), or the physical register.
// As in LLVM, all other values are registers to which the register should be
// assigned if they are free, since it is copied from or to them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_REGISTERHINTS_H
#define KCLC_CODEGEN_STATE_REGISTERHINTS_H

#include "llvm/CodeGen/MachineRegisterInfo.h"

namespace llvm {

struct KGPURI {
  enum Kind : unsigned {
    RegNone = 0,
    RegAgg = 1,   ///< Part of an array with relative addressing.
    RegConst = 2, ///< Fixed to a physical register.
    RegMustVec = 3,
    RegOpMustVec = 4,
    RegIpMustVec = 5,
    RegMayVec = 6, ///< A preference: consecutive registers save instructions.
    RegImg = 7,
    RegScalar = 8,
    RegPartofAgg = 9,
    RegMustVecUndone = 11,
    RegPref = 12,
    RegFixed = 13
  };

  /// The name of the enumerator, such as "KGPURI::RegAgg"; empty for RegNone
  /// and unknown kinds.
  static StringRef getKindName(unsigned K);
  /// Whether the registers of a vector of kind \p K have to be consecutive, as
  /// opposed to a preference.
  static bool isMustVec(unsigned K) {
    return K >= RegMustVec && K <= RegIpMustVec;
  }

  /// Whether \p Reg can't be replaced with another virtual register, since it
  /// belongs to an array or a vector.
  static bool isBound(const MachineRegisterInfo &MRI, Register Reg) {
    const unsigned K = getKind(MRI, Reg);
    return K == RegAgg || isMustVec(K);
  }

  /// The position of a register in its vector, packed in the hint's first
  /// value.
  struct VectorHint {
    static constexpr unsigned MaxLength = 256;

    unsigned NumFollowing = 0; ///< Registers of the vector after this one.
    unsigned Position = 0;     ///< Registers of the vector before this one.
    unsigned LowestComponent = 0;
    unsigned Alignment = 0; ///< A two-bit code.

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
  /// The first value of the hint of \p Reg; 0 if there is none.
  static unsigned getHintWord(const MachineRegisterInfo &MRI, Register Reg) {
    return MRI.getRegAllocationHint(Reg).second;
  }

  /// Whether \p Reg belongs to an array or a vector, and has a VectorHint.
  static bool isGroup(const MachineRegisterInfo &MRI, Register Reg) {
    unsigned K = getKind(MRI, Reg);
    return K == RegAgg || isMustVec(K) || K == RegMayVec;
  }
  static VectorHint getVectorHint(const MachineRegisterInfo &MRI,
                                  Register Reg) {
    return VectorHint(getHintWord(MRI, Reg));
  }

  /// Makes a vector of the \p Count registers from \p First on, unless \p First
  /// belongs to another vector that needs consecutive registers, or is fixed to
  /// a physical register.
  static void setRegHint(MachineRegisterInfo &MRI, Register First, Kind K,
                         unsigned Count, unsigned LowestComponent = 0);
  /// Makes a vector of the \p Count registers from \p First on, for an
  /// instruction that uses all of them. Vectors that need consecutive registers
  /// are merged into it. Does nothing if \p First is fixed to a physical
  /// register.
  static void mergeVectors(MachineRegisterInfo &MRI, Register First,
                           unsigned Count);
  static void resetRegHint(MachineRegisterInfo &MRI, Register First,
                           unsigned Count);
  static void copyRegAllocationHint(MachineRegisterInfo &MRI, Register From,
                                    Register To);

  /// Copies the hint of \p From to \p To, which is about to replace it, unless
  /// \p To has a hint other than RegMayVec. Returns false if \p From can't be
  /// replaced since it belongs to an array or a vector.
  static bool updateRegHint(Register From, Register To,
                            MachineRegisterInfo &MRI);
};

} // namespace llvm

#endif // KCLC_CODEGEN_STATE_REGISTERHINTS_H
