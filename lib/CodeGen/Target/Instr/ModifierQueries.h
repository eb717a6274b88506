//===- ModifierQueries.h - Reading and changing modifiers -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_MODIFIERQUERIES_H
#define KCLC_CODEGEN_TARGET_INSTR_MODIFIERQUERIES_H

#include "CodeGen/Target/Instr/KGPUInstrInfoBase.h"

namespace llvm {

/// Part of KGPUInstrInfo. An instruction without a modifier word reads as one
/// whose word is 0; writers leave it alone unless they say otherwise.
class KGPUModifierQueries : public KGPUInstrInfoBase {
public:
  using srcModifiers = Mod::srcModifiers;

  /// The instruction must have a modifier word.
  static void setModifierVal(MachineInstr &MI, uint64_t Word);
  static bool hasModifierVal(const MachineInstr &MI);

  static srcModifiers getSrcModVal(const MachineInstr &MI, unsigned Src);
  /// The instruction must have a modifier word.
  static void setSrcModVal(MachineInstr &MI, unsigned Src, srcModifiers Value);

  static bool carriesJoinPointBit(uint64_t Word) {
    return Mod::JoinPoint.get(Word);
  }
  static bool carriesUnlockBit(uint64_t Word) { return Mod::Unlock.get(Word); }
  /// Diverged lanes meet again at \p MI. Instructions that cannot say so get a
  /// NOP in front that does.
  static void attachJoinPoint(MachineInstr &MI);
  static void resetJoinPoint(MachineInstr &MI);
  static void setUnlockBit(MachineInstr &MI);
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_MODIFIERQUERIES_H
