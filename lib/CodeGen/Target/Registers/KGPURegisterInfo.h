//===- KGPURegisterInfo.h - Register classes and aliases --------*- C++ -*-===//
//
// Every register is one component of at most 32 bits. The generated tables have
// no aliases, but a full register may share its storage with two half
// registers: u0 to u3 always do, and r0 to r23 in the mode "single pool"
// (tryEnableSinglePool). Use the alias queries below.
//
// The components of the constant file are registers, too. constReg() and
// getConstIndex() convert between an index in the constant file and the number
// of the register.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_REGISTERS_KGPUREGISTERINFO_H
#define KCLC_CODEGEN_TARGET_REGISTERS_KGPUREGISTERINFO_H

#include "CodeGen/Target/KGPUTargetDesc.h"
#include "llvm/CodeGen/TargetRegisterInfo.h"

#define GET_REGINFO_HEADER
#include "KGPU-register-info.inc"

namespace llvm {
class KGPUTargetMachine;

namespace KGPU {

/// Returns the register of component \p Index of the constant file. This is
/// component Index % 4 of the full or half vec4 register Index / 4.
inline MCRegister constReg(unsigned Index, bool IsHalf) {
  return (IsHalf ? XH0_0 : XC0_0) + Index;
}
/// Returns the component of the constant file that \p Reg is.
inline unsigned getConstIndex(MCRegister Reg) {
  if (Reg >= XH0_0)
    return Reg - XH0_0;
  if (Reg >= XC0_0)
    return Reg - XC0_0;
  return Reg - (Reg >= HC0_0 ? HC0_0 : C0_0);
}

} // namespace KGPU

class KGPURegisterInfo : public KGPUGenRegisterInfo {
public:
  KGPURegisterInfo() : KGPUGenRegisterInfo(KGPU::HW_WIID) {}

  //===--------------------------------------------------------------------===//
  // Registers and their classes
  //===--------------------------------------------------------------------===//

  static const TargetRegisterClass *getPhysRegClass(MCRegister Reg);
  static bool isFullPrecisionRegisterClass(const TargetRegisterClass *RC);
  static bool isHalfPrecisionRegisterClass(const TargetRegisterClass *RC);
  /// Whether \p RC consists of general registers, full or half.
  static bool isTempRegisterClass(const TargetRegisterClass *RC);
  static bool isConstRegisterClass(const TargetRegisterClass *RC) {
    return RC == &KGPU::FullCCRegClass || RC == &KGPU::HalfCCRegClass;
  }
  static bool isUGPRRegisterClass(const TargetRegisterClass *RC) {
    return RC == &KGPU::UGPRCRegClass || RC == &KGPU::HUGPRCRegClass;
  }
  static bool isPredRegisterClass(const TargetRegisterClass *RC) {
    return RC == &KGPU::PredRCRegClass;
  }

  // The same queries for physical registers. KGPUOperandQueries has them for
  // virtual registers, too.
  static bool isConstReg(MCRegister Reg) {
    return isConstRegisterClass(getPhysRegClass(Reg));
  }
  static bool isUniformReg(MCRegister Reg) {
    return isUGPRRegisterClass(getPhysRegClass(Reg));
  }
  static bool isGeneralReg(MCRegister Reg) {
    return isTempRegisterClass(getPhysRegClass(Reg));
  }
  static bool isPredicateReg(MCRegister Reg) {
    return isPredRegisterClass(getPhysRegClass(Reg));
  }
  static bool isHalfReg(MCRegister Reg) {
    return isHalfPrecisionRegisterClass(getPhysRegClass(Reg));
  }
  static bool isFullReg(MCRegister Reg) {
    return isFullPrecisionRegisterClass(getPhysRegClass(Reg));
  }

  static bool isAddressRegister(MCRegister Reg) { return Reg == KGPU::HW_A0; }
  static bool isNullOrDummyReg(MCRegister Reg);

  /// Returns the class of the registers for globals of a category
  /// (LLVM_Global_Type) and type, or null if they have none.
  static const TargetRegisterClass *getRegisterClassForGlobal(unsigned Category,
                                                              MVT VT);
  /// Returns the write mask in the modifier word of copies from class \p RC.
  static unsigned getMaskForRC(const TargetRegisterClass *RC);
  /// Returns the number of \p Reg in instruction words, or ~0 for the stack
  /// pointer.
  unsigned getISARegNum(MCRegister Reg) const {
    return Reg == KGPU::HW_SP ? ~0u : getEncodingValue(Reg);
  }
  /// Returns a name such as "R5.Y" or "SP", or "C2.y" for a constant register.
  static StringRef getPrettyName(MCRegister Reg) {
    return KGPU::getRegisterName(Reg);
  }
  StringRef getRegAsmName(MCRegister Reg) const override {
    return getPrettyName(Reg);
  }

  //===--------------------------------------------------------------------===//
  // Implementation of TargetRegisterInfo
  //===--------------------------------------------------------------------===//

  const MCPhysReg *getCalleeSavedRegs(const MachineFunction *MF) const override;
  using TargetRegisterInfo::getCallPreservedMask;
  /// Returns the mask of registers that a call of \p Callee preserves.
  const uint32_t *getCallPreservedMask(const Function &Callee,
                                       KGPUTargetMachine &TM) const;
  ArrayRef<const uint32_t *> getRegMasks() const override;
  ArrayRef<const char *> getRegMaskNames() const override;
  BitVector getReservedRegs(const MachineFunction &MF) const override;

  unsigned getRegPressureSetLimit(const MachineFunction &MF,
                                  unsigned Set) const override;

  /// Whether the coalescer may merge the registers of the copy \p MI. Not if
  /// one of them has a hint that is a constraint (RegisterHints.h).
  bool shouldCoalesce(MachineInstr *MI, const TargetRegisterClass *SrcRC,
                      unsigned SubReg, const TargetRegisterClass *DstRC,
                      unsigned DstSubReg, const TargetRegisterClass *NewRC,
                      LiveIntervals &LIS) const override;
  void updateRegAllocHint(Register Reg, Register NewReg,
                          MachineFunction &MF) const override;

  Register getFrameRegister(const MachineFunction &) const override {
    return KGPU::HW_SP;
  }
  void eliminateFrameIndex(MachineBasicBlock::iterator MI, int SPAdj,
                           unsigned FIOperand, RegScavenger *) const override;

  //===--------------------------------------------------------------------===//
  // Aliases
  //===--------------------------------------------------------------------===//

  struct RegAlias {
    enum : int8_t { NotAPart = -1, LowHalf = 1, HighHalf = 2 };
    MCPhysReg Reg = 0;
    int8_t Mask = NotAPart; ///< Which half of Reg the queried register is.
  };

  /// Appends the aliases of \p Reg to \p Out: the low half, then the high one,
  /// or the full register that contains it, unless \p NoSuperRegister is set.
  /// General registers have aliases only with \p Overlap, uniform ones always.
  /// Returns false if \p Out is empty.
  static bool getGPRAliasRegisters(SmallVectorImpl<MCPhysReg> &Out,
                                   MCRegister Reg, bool Overlap,
                                   bool NoSuperRegister = false);
  /// Returns the aliases of \p Reg in the register file mode of the module, the
  /// low half first.
  static ArrayRef<RegAlias> getRegAliasSet(const KGPUTargetMachine &TM,
                                           MCRegister Reg);
  static bool areOverlappingRegs(MCRegister A, MCRegister B);
  /// Returns the low half of \p Full, or 0 if it has no halves.
  static MCRegister getLowHalf(MCRegister Full, bool Overlap);
  /// Returns the full register that contains \p Half, or 0 if there is none.
  static MCRegister getContainingFullReg(MCRegister Half, bool Overlap);

  //===--------------------------------------------------------------------===//
  // Used and free registers
  //===--------------------------------------------------------------------===//

  /// Returns the number of registers in \p RC up to the last one that is used.
  static unsigned getGPRFootPrint(const MachineFunction &MF,
                                  const TargetRegisterClass *RC);
  /// Returns the number of vec4 registers that \p MF needs.
  static unsigned getGPRFootPrint(const MachineFunction &MF, bool SinglePool);
  /// Appends unused registers of \p RC to \p Out until it has \p Count. Returns
  /// false if there are fewer.
  bool findFreePhyRes(SmallVectorImpl<MCPhysReg> &Out,
                      const MachineFunction &MF, const TargetRegisterClass *RC,
                      unsigned Count) const;
  /// The same, but returns false for kernels that already use more registers
  /// than their required work-group size allows.
  bool findFreePhyResWithCompute(SmallVectorImpl<MCPhysReg> &Out,
                                 const MachineFunction &MF,
                                 const TargetRegisterClass *RC, unsigned Count,
                                 bool SinglePool) const;
  /// Returns an unused register of \p RC, or 0 if there is none.
  MCRegister obtianFreeReg(const MachineFunction &MF,
                           const TargetRegisterClass *RC) const;

  /// Reserves \p Reg in \p MF, for passes that use it without updating its
  /// liveness.
  static void reserveForFunction(MachineFunction &MF, MCRegister Reg);

  /// Returns the number of registers for the return value of \p F, which
  /// determines how many registers \p F preserves. For large functions, returns
  /// at least 16: then they have to save fewer registers.
  unsigned getNumReturnElements(const Function &F,
                                const KGPUTargetMachine &TM) const;
  void clearReturnElements() const { ReturnElements.clear(); }

private:
  mutable DenseMap<const Function *, unsigned> ReturnElements;
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_REGISTERS_KGPUREGISTERINFO_H
