//===- KGPUFrameLowering.h - Private memory of a function -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_KGPUFRAMELOWERING_H
#define KCLC_CODEGEN_TARGET_KGPUFRAMELOWERING_H

#include "llvm/CodeGen/TargetFrameLowering.h"

namespace llvm {

class KGPUFrameLowering : public TargetFrameLowering {
public:
  KGPUFrameLowering() : TargetFrameLowering(StackGrowsUp, Align(16), 0) {}
  void emitPrologue(MachineFunction &, MachineBasicBlock &) const override {}
  void emitEpilogue(MachineFunction &, MachineBasicBlock &) const override {}
  bool hasFP(const MachineFunction &) const override { return false; }
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_KGPUFRAMELOWERING_H
