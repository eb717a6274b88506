//===- LegacyYields.cpp - Emulate yields on older firmware ----------------===//

#include "CodeGen/Encode/LegacyYields.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool>
    JumpToHandler("enable-mk3-yield-hlm-hack", cl::Hidden,
                  cl::desc("Enable hacks for RUR to run code with mk3 yield"));

static constexpr char Save[] = "__kstr_internal_yield_save",
                      Restore[] = "__kstr_internal_yield_restore";

static void rewrite(MachineInstr &MI, bool IsSaveHandler) {
  const TargetInstrInfo &TII = *MI.getMF()->getSubtarget().getInstrInfo();
  const auto Build = [&](unsigned Opcode) {
    return BuildMI(*MI.getParent(), MI, MI.getDebugLoc(), TII.get(Opcode));
  };
  if (MI.getOpcode() == KGPU::YIELD) {
    const Function *Handler =
        MI.getMF()->getFunction().getParent()->getFunction(Save);
    KCLC_ASSERT(Handler && "No yield handler");
    Build(KGPU::JUMP_IMM).addGlobalAddress(Handler).addImm(Mod::Default);
  } else if (MI.getOpcode() == KGPU::END && IsSaveHandler) {
    Build(KGPU::NOP).addImm(0).addImm(Mod::Default);
  } else {
    return;
  }
  MI.eraseFromParent();
}

void KGPU::applyLegacyYields(ArrayRef<MachineFunction *> Functions) {
  if (!JumpToHandler)
    return;
  for (MachineFunction *MF : Functions)
    if (MF->getName() != Restore)
      for (MachineBasicBlock &MBB : *MF)
        for (MachineInstr &MI : make_early_inc_range(MBB))
          rewrite(MI, MF->getName() == Save);
}
