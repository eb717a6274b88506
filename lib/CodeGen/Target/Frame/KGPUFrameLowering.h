//===- KGPUFrameLowering.h - Stack frames in private memory -----*- C++ -*-===//
//
// Emits prologues and epilogues, and lays out frames. The hardware has no stack
// pointer: `HW_SP` is a placeholder, which the encoder replaces with a general
// register. It usually contains the offset of the end of the current frame in
// the private memory of the lane. Kernels and shaders that need a stack
// initialise it with their frame size.
//
// Called functions that need a frame usually add its size to the stack pointer
// until they return. They can also save `HW_TREG16` and `HW_TREG32`, the
// temporary registers of the passes after register allocation.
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

  /// Whether \p MF accesses its frame by the stack pointer of its caller.
  /// Without calls no other function needs its own, and accesses needn't wait
  /// for an addition.
  static bool keepsCallerStackPointer(const MachineFunction &MF);

  /// Inserts the prologue after the preamble, or before it if the preamble uses
  /// the stack, too.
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
