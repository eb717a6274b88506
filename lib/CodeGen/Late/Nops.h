//===- Nops.h - Insert NOPs -------------------------------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_LATE_NOPS_H
#define KCLC_CODEGEN_LATE_NOPS_H

#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetDesc.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/TargetInstrInfo.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

namespace llvm {
namespace KGPU {

/// Inserts a NOP that takes \p Repeat + 1 cycles. \p Word is its modifier word.
inline MachineInstr &insertNop(MachineBasicBlock &MBB,
                               MachineBasicBlock::iterator Before,
                               const DebugLoc &DL, unsigned Repeat,
                               uint64_t Word) {
  const TargetInstrInfo &TII = *MBB.getParent()->getSubtarget().getInstrInfo();
  return *BuildMI(MBB, Before, DL, TII.get(NOP)).addImm(Repeat).addImm(Word);
}

/// Moves the join point, if any, from \p MI to \p Nop, the new instruction
/// before it: lanes have to reconverge before it waits.
inline void moveJoinPoint(MachineInstr &MI, MachineInstr &Nop) {
  if (!KGPUInstrInfo::carriesJoinPointBit(KGPUInstrInfo::getModifierVal(MI)))
    return;
  KGPUInstrInfo::resetJoinPoint(MI);
  KGPUInstrInfo::attachJoinPoint(Nop);
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_NOPS_H
