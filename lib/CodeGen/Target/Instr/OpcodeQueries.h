//===- OpcodeQueries.h - Classes, sizes and latencies of instructions -----===//
//
// Queries about instructions, for all machine passes: which unit executes an
// instruction, whether it is a pseudo instruction, its size and latency, and
// whether it can be deleted. Those with an InstrKind as parameter only depend
// on the opcode.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_OPCODEQUERIES_H
#define KCLC_CODEGEN_TARGET_INSTR_OPCODEQUERIES_H

#include "CodeGen/Target/Instr/Classes/FLOWInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/TEXInstrInfo.h"

namespace llvm {

/// Inherited by KGPUInstrInfo.
struct KGPUOpcodeQueries {
  //===--------------------------------------------------------------------===//
  // Classes of instructions
  //===--------------------------------------------------------------------===//

  static bool isEFU(InstrKind K) { return K.getClass() == KIC_EFU; }
  static bool isALU(InstrKind K) {
    return K.getClass() >= KIC_MOV && K.getClass() <= KIC_ALU3;
  }
  /// Whether users of the result have to wait for the long sync, (sy).
  static bool isLongSyncInstr(const MachineInstr *MI);

  /// Dynamic wave pairing executes two waves together. Returns whether they may
  /// diverge at \p MI.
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

  // Relative addressing, by the address registers A0 and A1.
  static bool isRelAddrWriteInstr(InstrKind K) {
    return K.has(KGPU::MOV::DstRel);
  }
  static bool isRelAddrInstruction(InstrKind K);
  static bool isLMBroadcastInstruction(InstrKind K);

  //===--------------------------------------------------------------------===//
  // Pseudo instructions
  //===--------------------------------------------------------------------===//

  /// Whether \p K has the class of pseudo instructions. Includes LLVM's generic
  /// instructions, except inline assembly and bundles.
  static bool isFakeInstruction(InstrKind K);
  static bool isCombineInstruction(InstrKind K) { return getCombineSize(K); }
  static unsigned getCombineSize(InstrKind K) {
    return K.is(KGPU::COMBINEVEC2, KGPU::COMBINEVEC3, KGPU::COMBINEVEC4)
               ? K.getOpcode() - KGPU::COMBINEVEC2 + 2
               : 0;
  }
  /// Whether \p K defines registers that are initialised before the program
  /// starts.
  static bool isFakeMove(InstrKind K) {
    return K.is(KGPU::IFAKEMOVri, KGPU::IFAKEMOV2ri, KGPU::IFAKEMOV3ri,
                KGPU::IFAKEMOV4ri);
  }
  /// Whether \p K extends the live range of a shader output to the end of the
  /// shader.
  static bool isOutputMarker(InstrKind K) {
    return K.is(KGPU::FAKESTOREv1, KGPU::FAKESTOREv2, KGPU::FAKESTOREv3,
                KGPU::FAKESTOREv4);
  }
  /// Whether \p K is a marker that keeps registers live (ExtendedUses.h).
  static bool isExtendRegUseInstruction(InstrKind K) {
    return K.is(KGPU::EXTENDREGUSE, KGPU::EXTENDREGUSE2, KGPU::EXTENDREGUSE3,
                KGPU::EXTENDREGUSE4);
  }
  static bool isRealUse(InstrKind K) {
    return !isCombineInstruction(K) && !isExtendRegUseInstruction(K);
  }

  /// Whether \p K inserts a value into a vector of registers.
  static bool isInsert(InstrKind K) {
    return K.is(KGPU::FINSERT, KGPU::HFINSERT, KGPU::HIINSERT, KGPU::IINSERT);
  }
  /// Returns the number of registers of the vector.
  static unsigned getInsertLength(const MachineInstr &MI);

  //===--------------------------------------------------------------------===//
  // Size, latency and motion
  //===--------------------------------------------------------------------===//

  /// Returns the number of instruction words of \p MI. Most pseudo instructions
  /// count as one, too.
  static unsigned getRealSize(const MachineInstr &MI);
  /// Whether \p MI is a multiply-add that uses \p Reg only as its addend, which
  /// it reads later than the factors.
  static bool isOnlyAddend(const MachineInstr &MI, Register Reg);
  /// Returns the cycles from \p Producer, which defines \p Reg, to \p Consumer,
  /// which uses it. Without \p Reg the result only depends on their classes.
  static unsigned computeLatency(const MachineInstr *Producer,
                                 const MachineInstr *Consumer, Register Reg);

  /// Whether \p MI has no side effects and only dead results. Unless
  /// \p IgnoreKills, it also must not be the last use of a register. Of the
  /// instructions with Mod::Keep, only copies of a register to itself are safe.
  static bool isSafeToDelete(const MachineInstr &MI, bool IgnoreKills);
  /// Whether ALIAS can provide operands of \p MI.
  static bool isAliasCandidate(const MachineInstr &MI);
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_OPCODEQUERIES_H
