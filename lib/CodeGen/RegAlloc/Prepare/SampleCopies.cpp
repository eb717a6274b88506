//===- SampleCopies.cpp - Copy samples to consecutive registers -----------===//
//
// The components of a sample are in consecutive registers. Where shaders copy
// them, this pass hints that the copies should be in consecutive registers,
// too. The post-RA vectoriser can then merge them, and many of their users:
//
//   %5 = COPY %1                a single move of two components,
//   %6 = COPY %2         =>     if %6 follows %5
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Prepare/BeforeAllocation.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace {
class SampleCopies : public MachineFunctionPass {
public:
  static char ID;
  SampleCopies() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace

char SampleCopies::ID;
INITIALIZE_PASS(SampleCopies, "kgpu-sample-copies",
                "Copy samples to consecutive registers", false, false)

FunctionPass *llvm::createSampleCopiesPass() { return new SampleCopies; }

/// Whether \p MI copies a component of a sample to a register without a hint.
static bool isSampleCopy(const MachineInstr &MI,
                         const MachineRegisterInfo &MRI) {
  if (!MI.isCopy())
    return false;
  const Register To = MI.getOperand(0).getReg(),
                 From = MI.getOperand(1).getReg();
  if (!To.isVirtual() || !From.isVirtual() ||
      KGPURI::getKind(MRI, To) != KGPURI::RegNone ||
      MRI.getRegClass(To) != MRI.getRegClass(From))
    return false;
  const MachineInstr *Sample = MRI.getUniqueVRegDef(From);
  return Sample && InstrKind(Sample).getClass() == KIC_TEX &&
         TEXInstrInfo::hasSamplerAttrs(*Sample);
}

bool SampleCopies::runOnMachineFunction(MachineFunction &MF) {
  MachineRegisterInfo &MRI = MF.getRegInfo();
  for (const MachineBasicBlock &Block : MF)
    for (auto I = Block.begin(); I != Block.end();) {
      if (!isSampleCopy(*I, MRI)) {
        ++I;
        continue;
      }
      const Register To = I->getOperand(0).getReg(),
                     From = I->getOperand(1).getReg();
      unsigned Count = 1;
      for (++I; I != Block.end() && isSampleCopy(*I, MRI) &&
                I->getOperand(0).getReg() == Register(To + Count) &&
                I->getOperand(1).getReg() == Register(From + Count);
           ++I)
        ++Count;
      if (Count > 1)
        KGPURI::setRegHint(MRI, To, KGPURI::RegMustVec, Count);
    }
  return false;
}
