//===- InstructionMix.cpp - Count executed instructions by kind -----------===//
//
// On Mk4 and Mk5, the waves of a kernel can have the single or the double
// number of lanes. Kernels with many branches and memory accesses run faster
// with single waves, of which more are resident, and most others with double
// waves. Counts ALU, flow and memory instructions for that decision, weighted
// by loop depth. The instructions of a called function count for all kernels
// that call it, also through other functions.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Late/LoopIterations.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "IR/KernelQueries.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/InitializePasses.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace llvm {
class InstructionMix : public MachineFunctionPass {
public:
  static char ID;
  InstructionMix() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<MachineLoopInfo>();
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char InstructionMix::ID;
INITIALIZE_PASS(InstructionMix, "kgpu-resume-count", "KGPU Resume Count", false,
                false)

FunctionPass *llvm::createKGPUResumeCountPass() { return new InstructionMix; }

/// The function attribute that counts instructions like \p MI, if there is one.
static Optional<KGPUFuncAttr> getCounter(const MachineInstr &MI) {
  switch (KGPUInstrInfo::getInstrClass(MI)) {
  case KIC_MOV:
  case KIC_ALU2:
  case KIC_ALU3:
    return FuncMixCountAlu;
  case KIC_FLOW:
    if (MI.getOpcode() == KGPU::NOP || MI.getOpcode() == KGPU::END)
      return None;
    return FuncMixCountFlow;
  case KIC_LDST:
    return FuncMixCountLoadStore;
  default:
    return None;
  }
}

bool InstructionMix::runOnMachineFunction(MachineFunction &MF) {
  auto &TM = KGPUTargetMachine::get(MF);
  const auto &Loops = getAnalysis<MachineLoopInfo>();
  std::map<KGPUFuncAttr, int> Counts;
  for (const MachineBasicBlock &Block : MF)
    if (!TM.Preambles.isInPreamble(Block))
      for (const MachineInstr &MI : Block)
        if (const Optional<KGPUFuncAttr> Counter = getCounter(MI))
          Counts[*Counter] += getLoopIterations(Loops, Block);

  std::set<Function *> Kernels;
  if (isEntryFunction(MF.getFunction()))
    Kernels.insert(&MF.getFunction());
  else
    TM.Functions.getAllCallingKernels(MF.getFunction(), Kernels);
  for (const Function *Kernel : Kernels)
    for (const auto &[Counter, Count] : Counts)
      TM.Functions.set_function_attribute(
          Kernel, Counter,
          TM.Functions.get_function_attribute(Kernel, Counter) + Count);
  return false;
}
