//===- KGPURegisterInfo.h - Questions about registers -----------*- C++ -*-===//
//
// Every register is one component of 32 bits or less, and the tables know of no
// overlap. In the single register pool, though, a full general register shares
// its storage with two half ones, and uniform registers always do so: see the
// alias queries.
//
// The components of the constant file are registers of their own after the
// numbers that instruction words and records compute with; constReg() and
// getConstIndex() convert.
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

/// Component \p Index of the constant file: component Index % 4 of the full or
/// half constant register Index / 4.
inline MCRegister constReg(unsigned Index, bool IsHalf) {
  return (IsHalf ? XH0_0 : XC0_0) + Index;
}
/// The component that a constant register stands for.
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
  /// General registers of either width.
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

  // The same of physical registers. KGPUOperandQueries asks for any.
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

  /// The class for a global of a symbol category; null when it has none.
  static const TargetRegisterClass *getRegisterClassForGlobal(unsigned Category,
                                                              MVT VT);
  /// The components that a copy of a register of the class writes, as a mask.
  static unsigned getMaskForRC(const TargetRegisterClass *RC);
  /// The number in instruction words; all ones for the stack pointer, which
  /// has none.
  unsigned getISARegNum(MCRegister Reg) const {
    return Reg == KGPU::HW_SP ? ~0u : getEncodingValue(Reg);
  }
  /// "R5.Y", "SP"; "C2.y" for constants.
  static StringRef getPrettyName(MCRegister Reg) {
    return KGPU::getRegisterName(Reg);
  }
  StringRef getRegAsmName(MCRegister Reg) const override {
    return getPrettyName(Reg);
  }

  //===--------------------------------------------------------------------===//
  // What LLVM asks
  //===--------------------------------------------------------------------===//

  const MCPhysReg *getCalleeSavedRegs(const MachineFunction *MF) const override;
  using TargetRegisterInfo::getCallPreservedMask;
  /// What a call of \p Callee preserves, as an operand of the call.
  const uint32_t *getCallPreservedMask(const Function &Callee,
                                       KGPUTargetMachine &TM) const;
  ArrayRef<const uint32_t *> getRegMasks() const override;
  ArrayRef<const char *> getRegMaskNames() const override;
  BitVector getReservedRegs(const MachineFunction &MF) const override;

  unsigned getRegPressureSetLimit(const MachineFunction &MF,
                                  unsigned Set) const override;

  /// Registers that are tied to neighbours stay as they are.
  bool shouldCoalesce(MachineInstr *MI, const TargetRegisterClass *SrcRC,
                      unsigned SubReg, const TargetRegisterClass *DstRC,
                      unsigned DstSubReg, const TargetRegisterClass *NewRC,
                      LiveIntervals &LIS) const override;
  void updateRegAllocHint(Register Reg, Register NewReg,
                          MachineFunction &MF) const override;

  Register getFrameRegister(const MachineFunction &) const override {
    return KGPU::HW_SP;
  }
  bool requiresRegisterScavenging(const MachineFunction &MF) const override;
  bool useFPForScavengingIndex(const MachineFunction &) const override {
    return true;
  }
  void eliminateFrameIndex(MachineBasicBlock::iterator MI, int SPAdj,
                           unsigned FIOperand, RegScavenger *RS) const override;

  //===--------------------------------------------------------------------===//
  // Registers that share storage
  //===--------------------------------------------------------------------===//

  struct RegAlias {
    enum : int8_t { NotAPart = -1, LowHalf = 1, HighHalf = 2 };
    MCPhysReg Reg = 0;
    int8_t Mask = NotAPart; ///< Which half of Reg the queried register is.
  };

  /// Appends the registers that share storage with \p Reg, the low half first.
  /// General registers overlap only with \p Overlap, uniform ones always. False
  /// when \p Out is empty afterwards.
  static bool getGPRAliasRegisters(SmallVectorImpl<MCPhysReg> &Out,
                                   MCRegister Reg, bool Overlap,
                                   bool NoSuperRegister = false);
  /// The registers that share storage with \p Reg in the module's register
  /// file, the low half first.
  static ArrayRef<RegAlias> getRegAliasSet(const KGPUTargetMachine &TM,
                                           MCRegister Reg);
  static bool areOverlappingRegs(MCRegister A, MCRegister B);
  /// The half register at the low end of a full one; 0 without one.
  static MCRegister getLowHalf(MCRegister Full, bool Overlap);
  /// The full register around a half one; 0 without one.
  static MCRegister getFullAround(MCRegister Half, bool Overlap);

  //===--------------------------------------------------------------------===//
  // Registers in use
  //===--------------------------------------------------------------------===//

  /// The members of \p RC up to the last one in use.
  static unsigned getGPRFootPrint(const MachineFunction &MF,
                                  const TargetRegisterClass *RC);
  /// In vec4 registers.
  static unsigned getGPRFootPrint(const MachineFunction &MF, bool SinglePool);
  /// Appends unused registers of \p RC until there are \p Count.
  bool findFreePhyRes(SmallVectorImpl<MCPhysReg> &Out,
                      const MachineFunction &MF, const TargetRegisterClass *RC,
                      unsigned Count) const;
  /// Appends unused registers until there are \p Count, but none when a kernel
  /// already uses more than its required work-group size leaves.
  bool findFreePhyResWithCompute(SmallVectorImpl<MCPhysReg> &Out,
                                 const MachineFunction &MF,
                                 const TargetRegisterClass *RC, unsigned Count,
                                 bool SinglePool) const;
  /// One of them, or 0.
  MCRegister obtianFreeReg(const MachineFunction &MF,
                           const TargetRegisterClass *RC) const;

  /// Keeps a register for a pass that does not want to follow its liveness.
  static void reserveForFunction(MachineFunction &MF, MCRegister Reg);

  /// The registers that return the value of \p F. More than its type needs for
  /// large functions: they then have 16 registers that they need not save.
  unsigned getNumReturnElements(const Function &F,
                                const KGPUTargetMachine &TM) const;
  void forgetFunctions() const { ReturnElements.clear(); }

private:
  mutable DenseMap<const Function *, unsigned> ReturnElements;
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_REGISTERS_KGPUREGISTERINFO_H
