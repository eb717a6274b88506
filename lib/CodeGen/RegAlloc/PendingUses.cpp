//===- PendingUses.cpp - Registers that pending instructions use ----------===//

#include "CodeGen/RegAlloc/PendingUses.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

// Tells a callback which virtual registers matter around asynchronous instructions, without
// changing the function. findPendingUses() collects slow instructions until one waits for them,
// and reports their registers together with the waiting instruction. findRecentDefs() reports the
// few instructions that follow a definition, if the function has an instruction that
// avoidsRecentDefs() accepts. Both work block by block, and the option is only passed on by
// avoidsShortSyncs().
static cl::opt<bool> AvoidShortSyncs(
    "kgpu-regalloc-avoid-short-syncs", cl::init(true), cl::Hidden,
    cl::desc("Avoid short-syncs due to war hazards for efu/tex/ldst "
             "instructions."));

bool KGPU::avoidsShortSyncs() { return AvoidShortSyncs; }

bool KGPU::avoidsRecentDefs(const MachineInstr &MI) {
  return KGPUInstrInfo::isImageReadInstruction(MI);
}

/// Whether \p MI executes asynchronously.
static bool isSlow(const MachineInstr &MI) {
  const unsigned Class = KGPUInstrInfo::getInstrClass(MI);
  return Class == KIC_EFU || Class == KIC_TEX || Class == KIC_LDST;
}

void KGPU::findPendingUses(
    const MachineFunction &MF,
    function_ref<void(Register Reg, const MachineInstr &User,
                      const MachineInstr *Waiter)>
        Report) {
  SmallVector<const MachineInstr *, 16> Pending;
  DenseSet<Register> Results;
  // One wait ends all pending instructions: if A and B are pending and C reads the result of A,
  // the registers of both are reported with C. A register is reported once per operand, so the
  // callback may see duplicates.
  const auto Finish = [&](const MachineInstr *Waiter) {
    for (const MachineInstr *User : Pending)
      for (const MachineOperand &MO : User->operands())
        if (MO.isReg() && MO.getReg().isVirtual())
          Report(MO.getReg(), *User, Waiter);
    Pending.clear();
    Results.clear();
  };
  // Overwriting a pending result counts as waiting too, since definitions are among the operands.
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
      // Has to come before MI is added, so that a slow instruction that needs an earlier result
      // ends the old group and starts a new one.
      if (!Pending.empty() && Waits(MI, Class))
        Finish(&MI);
      if (isSlow(MI)) {
        Pending.push_back(&MI);
        for (const MachineOperand &MO : MI.defs())
          Results.insert(MO.getReg());
      }
    }
    // Nothing stays pending across blocks. A null waiter means that the block ended first.
    Finish(nullptr);
  }
}

void KGPU::findRecentDefs(
    const MachineFunction &MF,
    function_ref<void(Register Reg, const MachineInstr &First,
                      const MachineInstr &Last)>
        Report) {
  constexpr unsigned Window = 5;
  if (none_of(MF, [](const MachineBasicBlock &MBB) {
        return any_of(MBB, avoidsRecentDefs);
      }))
    return;
  // Reports \p Reg with up to \p Count instructions of \p MBB from \p Start on.
  // Returns how many of \p Count remain. Debug instructions don't count, nor
  // can they delimit the range: they have no slot index.
  const auto ReportNext = [&](Register Reg, const MachineBasicBlock &MBB,
                              MachineBasicBlock::const_iterator Start,
                              unsigned Count) {
    const MachineInstr *First = nullptr, *Last = nullptr;
    for (const MachineInstr &MI : instructionsWithoutDebug(Start, MBB.end())) {
      if (!Count)
        break;
      if (!First)
        First = &MI;
      Last = &MI;
      --Count;
    }
    if (First)
      Report(Reg, *First, *Last);
    return Count;
  };
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &Def : MBB) {
      if (Def.isDebugInstr() || isSlow(Def))
        continue;
      for (const MachineOperand &MO : Def.defs()) {
        if (!MO.isReg() || !MO.getReg().isVirtual())
          continue;
        // If only 2 instructions follow in the block, 3 of the 5 remain, and each successor is
        // reported with up to 3 from its start. The search goes no further than direct successors,
        // even if they are shorter.
        const unsigned Remaining = ReportNext(
            MO.getReg(), MBB, std::next(MachineBasicBlock::const_iterator(Def)),
            Window);
        if (Remaining)
          for (const MachineBasicBlock *Succ : MBB.successors())
            ReportNext(MO.getReg(), *Succ, Succ->begin(), Remaining);
      }
    }
}
