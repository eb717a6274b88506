//===- SafeModeNopInserter.cpp - Wait before every instruction ------------===//
//
// Inserts a NOP with the longest latency and both sync flags before every
// instruction that may have to wait. That is correct for any code, but slow. If
// a program fails, this pass can replace LatencyHandler, to find out whether
// that has inserted too few waits.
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
  // A NOP takes one cycle more than its operand.
  constexpr unsigned Repeat =
      KGPU::LatencyDepRequirements::MAX_CYCLE_LATENCY - 1;
  constexpr uint64_t Wait = Mod::Default | Mod::Sync | Mod::SyncShort;
  for (MachineBasicBlock &MBB : MF) {
    // Only the first terminator has to wait, since terminators define no
    // registers.
    MachineBasicBlock::iterator Last = MBB.getFirstTerminator();
    if (Last != MBB.end())
      ++Last;
    for (MachineInstr &MI :
         make_early_inc_range(make_range(MBB.begin(), Last))) {
      // The hardware recognises a preamble only if SHPS is the first
      // instruction.
      if (MI.isDebugInstr() || MI.getOpcode() == KGPU::NOP ||
          MI.getOpcode() == KGPU::SHPS)
        continue;
      KGPU::moveJoinPoint(
          MI, KGPU::insertNop(MBB, MI, MI.getDebugLoc(), Repeat, Wait));
    }
  }
  return true;
}
