//===- ModifierQueries.h - Read and change modifiers ------------*- C++ -*-===//
//
// Access to the modifier word of an instruction (ModifierWord.h): modifiers of
// its sources, such as a negation, and the flags for join points and for the
// address register.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_MODIFIERQUERIES_H
#define KCLC_CODEGEN_TARGET_INSTR_MODIFIERQUERIES_H

#include "CodeGen/Target/Instr/KGPUInstrInfoBase.h"

namespace llvm {

/// Inherited by KGPUInstrInfo. For instructions without a modifier word,
/// getters return 0 and setters do nothing, unless their comment says
/// otherwise.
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
  /// Makes diverged lanes reconverge at \p MI. If \p MI can't have the (jp)
  /// flag, inserts a NOP with the flag before it.
  static void attachJoinPoint(MachineInstr &MI);
  static void resetJoinPoint(MachineInstr &MI);
  static void setUnlockBit(MachineInstr &MI);
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_MODIFIERQUERIES_H
