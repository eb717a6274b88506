//===- WaveTimes.cpp - Estimate how long waves stall ----------------------===//
//
// Estimates for each function how many cycles a wave issues instructions, and
// how many it waits for slow units. The wave size of pixel and compute shaders
// can depend on the ratio: the longer waves stall, the more waves have to be
// resident, and more single than double waves fit into the registers.
//
//===----------------------------------------------------------------------===//

#include "Chip/Latencies.h"
#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Late/LoopIterations.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/InitializePasses.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace llvm {
class WaveTimes : public MachineFunctionPass {
public:
  static char ID;
  WaveTimes() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<MachineLoopInfo>();
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char WaveTimes::ID;
INITIALIZE_PASS(WaveTimes, "kgpu-wave-times",
                "KGPU Wavesize stats collection pass", false, false)

FunctionPass *llvm::createKGPUWavesizeSelectionPass() { return new WaveTimes; }

/// The issue slots of \p MI, with its NOPs.
static unsigned getSlots(const MachineInstr &MI) {
  if (MI.getOpcode() == KGPU::NOP)
    return 1 + MI.getOperand(0).getImm();
  const uint64_t Word = KGPUInstrInfo::getModifierVal(MI);
  const unsigned Repeat = Mod::Rpt.get(Word);
  switch (KGPUInstrInfo::getInstrClass(MI)) {
  case KIC_ALU2:
  case KIC_ALU3:
    return 1 + (Repeat ? Repeat : Mod::Nop.get(Word));
  case KIC_MOV:
  case KIC_EFU:
    return 1 + Repeat;
  default:
    return 1;
  }
}

/// The latency of a result that needs a sync flag, or 0.
static unsigned getLatency(const MachineInstr &MI) {
  if (KGPUInstrInfo::isTextureInstruction(MI))
    return Latency::Texture;
  if (MI.mayLoad())
    return Latency::FarMemory;
  return KGPUInstrInfo::getInstrClass(MI) == KIC_EFU ? Latency::EFU : 0;
}

/// The cycles for one execution of \p Block. Results that are pending at its
/// end cost nothing.
static InstrStats getTimes(const MachineBasicBlock &Block) {
  InstrStats Times;
  double Ready = 0;
  for (const MachineInstr &MI : Block) {
    if (!KGPUInstrInfo::getRealSize(MI))
      continue;
    const double Now = Times.Busy + Times.Waiting;
    const uint64_t Word = KGPUInstrInfo::getModifierVal(MI);
    if ((Mod::Sync.get(Word) || Mod::SyncShort.get(Word)) && Ready > Now)
      Times.Waiting += Ready - Now;
    Times.Busy += getSlots(MI);
    if (const unsigned Latency = getLatency(MI))
      Ready = std::max(Ready, Times.Busy + Times.Waiting + Latency);
  }
  return Times;
}

bool WaveTimes::runOnMachineFunction(MachineFunction &MF) {
  auto &TM = KGPUTargetMachine::get(MF);
  const auto &Loops = getAnalysis<MachineLoopInfo>();
  InstrStats Sum;
  for (const MachineBasicBlock &Block : MF) {
    if (TM.Preambles.isInPreamble(Block))
      continue;
    const double Weight = getLoopIterations(Loops, Block);
    const InstrStats Times = getTimes(Block);
    Sum.Busy += Weight * Times.Busy;
    Sum.Waiting += Weight * Times.Waiting;
  }
  TM.setInstrStats(&MF, Sum);
  return false;
}
