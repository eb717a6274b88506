//===- FLOWInstrInfo.h - Branches and synchronisation -----------*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_CLASSES_FLOWINSTRINFO_H
#define KCLC_CODEGEN_TARGET_INSTR_CLASSES_FLOWINSTRINFO_H

#include "CodeGen/Target/Instr/KGPUInstrInfoBase.h"

namespace llvm {

struct FLOWInstrInfo {
  /// Whether \p K has a target block: jumps, branches on predicates or
  /// comparisons, sub-group branches, and SHPS, which starts a preamble.
  static bool isBranch(InstrKind K) { return K.getDesc().isBranch(); }
  static bool isJump(InstrKind K) { return K.is(KGPU::JUMP); }
  static bool isConditionalBranch(InstrKind K) {
    return K.is(KGPU::BALL, KGPU::BANY, KGPU::BRAA, KGPU::BRAC, KGPU::BRANCH,
                KGPU::BRAO);
  }
  /// Whether \p K is a branch that all lanes of one cluster but the last take.
  static bool isGetLast(InstrKind K) {
    return K.is(KGPU::GETLAST, KGPU::GETLAST_MULTI);
  }
  /// Returns the target of a branch, or null if \p MI isn't one.
  static MachineBasicBlock *getBranchAddress(const MachineInstr &MI) {
    return isBranch(MI)
               ? MI.getOperand(MI.getNumExplicitOperands() - 2).getMBB()
               : nullptr;
  }
};

struct SYNCInstrInfo {
  static bool isAliasInstruction(InstrKind K) {
    return K.is(KGPU::ALIAS, KGPU::FALIASi, KGPU::HFALIASi, KGPU::HIALIASi,
                KGPU::IALIASi);
  }
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_CLASSES_FLOWINSTRINFO_H
