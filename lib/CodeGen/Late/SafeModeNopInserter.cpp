//===- SafeModeNopInserter.cpp - Waits before every instruction -----------===//
//
// Right for any code, and slow: what to fall back on when latency handling is
// under suspicion.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Late/Nops.h"
#include "CodeGen/Schedule/LatencyCalculator.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/InitializePasses.h"

using namespace llvm;

namespace llvm {
class SafeModeNopInserter : public MachineFunctionPass {
public:
  static char ID;
  SafeModeNopInserter() : MachineFunctionPass(ID) {}
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char SafeModeNopInserter::ID = 0;
INITIALIZE_PASS(SafeModeNopInserter, "kgpu-safe-mode-nop",
                "Safe Mode Nop Inserter for KGPU", false, false)

FunctionPass *llvm::createKGPUSafeModeNopInserterPass() {
  return new SafeModeNopInserter;
}

bool SafeModeNopInserter::runOnMachineFunction(MachineFunction &MF) {
  // The operand of a NOP counts the cycles after the first.
  constexpr unsigned Repeat =
      KGPU::LatencyDepRequirements::MAX_CYCLE_LATENCY - 1;
  constexpr uint64_t Wait = Mod::Default | Mod::Sync | Mod::SyncShort;
  for (MachineBasicBlock &MBB : MF) {
    // Nothing that the first terminator did not wait for is pending at others.
    MachineBasicBlock::iterator Last = MBB.getFirstTerminator();
    if (Last != MBB.end())
      ++Last;
    for (MachineInstr &MI :
         make_early_inc_range(make_range(MBB.begin(), Last))) {
      // The hardware looks for a preamble at the first instruction only.
      if (MI.isDebugInstr() || MI.getOpcode() == KGPU::NOP ||
          MI.getOpcode() == KGPU::SHPS)
        continue;
      KGPU::moveJoinPoint(
          MI, KGPU::insertNop(MBB, MI, MI.getDebugLoc(), Repeat, Wait));
    }
  }
  return true;
}
