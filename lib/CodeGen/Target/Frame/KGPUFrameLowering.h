//===- KGPUFrameLowering.h - Private memory of a function -------*- C++ -*-===//
//
// There is no call stack in hardware. Private memory of a lane is addressed
// through `HW_SP`, which pre-emit later replaces by a general register and
// which stands behind the running function's frame. Kernels set it to their
// frame size; called functions that call others move it up and down again, and
// all save the two temporary registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_FRAME_KGPUFRAMELOWERING_H
#define KCLC_CODEGEN_TARGET_FRAME_KGPUFRAMELOWERING_H

#include "llvm/CodeGen/TargetFrameLowering.h"

namespace llvm {

class KGPUFrameLowering : public TargetFrameLowering {
public:
  KGPUFrameLowering()
      : TargetFrameLowering(StackGrowsUp, Align(16), 0, Align(4)) {}

  bool hasFP(const MachineFunction &MF) const override;

  /// Whether the stack pointer stays in front of the frame of \p MF: nobody
  /// else has one meanwhile, and accesses needn't wait for the sum.
  static bool keepsStackPointer(const MachineFunction &MF);

  /// Puts the prologue where execution starts: behind a preamble, unless that
  /// uses the stack itself.
  void emitPrologue(MachineFunction &MF, MachineBasicBlock &) const override;
  void emitEpilogue(MachineFunction &MF, MachineBasicBlock &MBB) const override;

  void determineCalleeSaves(MachineFunction &MF, BitVector &SavedRegs,
                            RegScavenger *RS) const override;
  void processFunctionBeforeFrameFinalized(MachineFunction &MF,
                                           RegScavenger *RS) const override;
  MachineBasicBlock::iterator
  eliminateCallFramePseudoInstr(MachineFunction &MF, MachineBasicBlock &MBB,
                                MachineBasicBlock::iterator MI) const override;
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_FRAME_KGPUFRAMELOWERING_H
