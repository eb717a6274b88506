//===- OpcodeQueries.h - Families, relatives, sizes and uses ----*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_OPCODEQUERIES_H
#define KCLC_CODEGEN_TARGET_INSTR_OPCODEQUERIES_H

#include "CodeGen/Target/Instr/Classes/FLOWInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/TEXInstrInfo.h"

namespace llvm {

/// Part of KGPUInstrInfo.
struct KGPUOpcodeQueries {
  //===--------------------------------------------------------------------===//
  // Families
  //===--------------------------------------------------------------------===//

  static bool isEFU(InstrKind K) { return K.getClass() == KIC_EFU; }
  static bool isALU(InstrKind K) {
    return K.getClass() >= KIC_MOV && K.getClass() <= KIC_ALU3;
  }
  /// Whether a reader of the result needs the long wait, (sy).
  static bool isLongSyncInstr(const MachineInstr *MI);

  /// Where a pair of waves that runs as one may diverge.
  static bool isDynamicWavePairingSplitPoint(const MachineInstr &MI);

  static bool isTextureInstruction(InstrKind K) {
    return K.getClass() == KIC_TEX;
  }
  static bool isQuickTex(InstrKind K) { return K.has(KGPU::TEX::Quick); }
  static bool isInterpolationInstr(InstrKind K) {
    return K.is(KGPU::BARYi, KGPU::FLATi, KGPU::LDLVi, KGPU::LDLVm);
  }
  static bool isDp4accInstr(InstrKind K) {
    return K.is(KGPU::DP4ACCarr, KGPU::DP4ACCirr, KGPU::DP4ACCrrr);
  }
  static bool isAliasRt(const MachineInstr &MI) {
    return SYNCInstrInfo::isAliasInstruction(MI) &&
           Mod::RenderTarget.get(KGPUInstrInfoBase::getModifierVal(MI));
  }

  // Operands that the address registers A0 and A1 take part in.
  static bool isRelAddrWriteInstr(InstrKind K) {
    return K.has(KGPU::MOV::DstRel);
  }
  static bool isRelAddrInstruction(InstrKind K);
  static bool isLMBroadcastInstruction(InstrKind K);

  //===--------------------------------------------------------------------===//
  // Instructions that only hold registers together or alive
  //===--------------------------------------------------------------------===//

  /// LLVM's own instructions but inline assembly, and the internal ones.
  static bool isFakeInstruction(InstrKind K);
  static bool isCombineInstruction(InstrKind K) { return getCombineSize(K); }
  static unsigned getCombineSize(InstrKind K) {
    return K.is(KGPU::COMBINEVEC2, KGPU::COMBINEVEC3, KGPU::COMBINEVEC4)
               ? K.getOpcode() - KGPU::COMBINEVEC2 + 2
               : 0;
  }
  /// Defines registers that hold their values when the program starts.
  static bool isFakeMove(InstrKind K) {
    return K.is(KGPU::IFAKEMOVri, KGPU::IFAKEMOV2ri, KGPU::IFAKEMOV3ri,
                KGPU::IFAKEMOV4ri);
  }
  /// Keeps an output of a shader alive up to its end.
  static bool isOutputNote(InstrKind K) {
    return K.is(KGPU::FAKESTOREv1, KGPU::FAKESTOREv2, KGPU::FAKESTOREv3,
                KGPU::FAKESTOREv4);
  }
  static bool isExtendRegUseInstruction(InstrKind K) {
    return K.is(KGPU::EXTENDREGUSE, KGPU::EXTENDREGUSE2, KGPU::EXTENDREGUSE3,
                KGPU::EXTENDREGUSE4);
  }
  static bool isRealUse(InstrKind K) {
    return !isCombineInstruction(K) && !isExtendRegUseInstruction(K);
  }

  /// Puts registers into an array value.
  static bool isInsert(InstrKind K) {
    return K.is(KGPU::FINSERT, KGPU::HFINSERT, KGPU::HIINSERT, KGPU::IINSERT);
  }
  static unsigned getInsertLength(const MachineInstr &MI);

  //===--------------------------------------------------------------------===//
  // Size, latency and motion
  //===--------------------------------------------------------------------===//

  /// Machine words that the instruction becomes.
  static unsigned getRealSize(const MachineInstr &MI);
  /// Whether \p MI is a multiply-add that reads the register only as what it
  /// adds, which it needs later than the factors.
  static bool isOnlyAddend(const MachineInstr &MI, Register Reg);
  /// Cycles from \p Producer, which writes \p Reg, to \p Consumer, which reads
  /// it. Without register, those between instructions of their classes.
  static unsigned computeLatency(const MachineInstr *Producer,
                                 const MachineInstr *Consumer, Register Reg);

  /// Whether \p MI has no effect but its results, and these are dead. Unless
  /// \p IgnoreKills, it also must not be the last use of a register.
  static bool isSafeToDelete(const MachineInstr &MI, bool IgnoreKills);
  /// May read its operands through registers that ALIAS lists.
  static bool isAliasCandidate(const MachineInstr &MI);
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_OPCODEQUERIES_H
