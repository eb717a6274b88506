//===- UnfinishedUses.cpp - What slow instructions still touch ------------===//

#include "CodeGen/RegAlloc/UnfinishedUses.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool> AvoidShortSyncs(
    "kgpu-regalloc-avoid-short-syncs", cl::init(true), cl::Hidden,
    cl::desc("Leave registers alone that unfinished instructions use"));

bool KGPU::avoidsShortSyncs() { return AvoidShortSyncs; }

void KGPU::findUnfinishedUses(
    const MachineFunction &MF,
    function_ref<void(Register Reg, const MachineInstr &User,
                      const MachineInstr *Waiter)>
        Report) {
  SmallVector<const MachineInstr *, 16> Unfinished;
  DenseSet<Register> Results;
  const auto Finish = [&](const MachineInstr *Waiter) {
    for (const MachineInstr *User : Unfinished)
      for (const MachineOperand &MO : User->operands())
        if (MO.isReg() && MO.getReg().isVirtual())
          Report(MO.getReg(), *User, Waiter);
    Unfinished.clear();
    Results.clear();
  };
  const auto Waits = [&](const MachineInstr &MI, unsigned Class) {
    return Class == KIC_SYNC || any_of(MI.operands(), [&](const auto &MO) {
             return MO.isReg() && MO.getReg() && Results.count(MO.getReg());
           });
  };
  for (const MachineBasicBlock &MBB : MF) {
    for (const MachineInstr &MI : MBB) {
      if (MI.isDebugInstr())
        continue;
      const unsigned Class = KGPUInstrInfo::getInstrClass(MI);
      if (!Unfinished.empty() && Waits(MI, Class))
        Finish(&MI);
      if (Class == KIC_EFU || Class == KIC_TEX || Class == KIC_LDST) {
        Unfinished.push_back(&MI);
        for (const MachineOperand &MO : MI.defs())
          Results.insert(MO.getReg());
      }
    }
    Finish(nullptr);
  }
}
