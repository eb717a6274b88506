//===- FLOWInstrInfo.h - Branches and synchronisation -----------*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_CLASSES_FLOWINSTRINFO_H
#define KCLC_CODEGEN_TARGET_INSTR_CLASSES_FLOWINSTRINFO_H

#include "CodeGen/Target/Instr/KGPUInstrInfoBase.h"

namespace llvm {

struct FLOWInstrInfo {
  /// Instructions with a target block: the jump, branches on predicates or a
  /// comparison, the subgroup's branches and the start of a preamble.
  static bool isBranch(InstrKind K) { return K.getDesc().isBranch(); }
  static bool isJump(InstrKind K) { return K.is(KGPU::JUMP); }
  static bool isConditionalBranch(InstrKind K) {
    return K.is(KGPU::BALL, KGPU::BANY, KGPU::BRAA, KGPU::BRAC, KGPU::BRANCH,
                KGPU::BRAO);
  }
  /// Branches that one lane of the subgroup takes.
  static bool isGetLast(InstrKind K) {
    return K.is(KGPU::GETLAST, KGPU::GETLAST_MULTI);
  }
  /// The target of any isBranch() instruction, null of others.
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
