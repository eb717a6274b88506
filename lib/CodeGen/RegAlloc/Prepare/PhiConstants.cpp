//===- PhiConstants.cpp - Rematerialise constants copied for PHIs ---------===//
//
// PHI elimination copies a value in each predecessor of a join. After a large
// switch or a chain of conditions, many of these are constants:
//
//   %1 = IMOVri 3
//   %5 = COPY %1         =>      %5 = IMOVri 3
//
// LLVM's coalescer can do the same, but if a register has hundreds of
// definitions, it visits all of these for each copy. So this pass does it first
// in large functions.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Prepare/BeforeAllocation.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/CodeGen/TargetInstrInfo.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

using namespace llvm;

namespace {
class PhiConstants : public MachineFunctionPass {
public:
  static char ID;
  PhiConstants() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace

char PhiConstants::ID;
INITIALIZE_PASS(PhiConstants, "kgpu-phi-constants",
                "Rematerialise constants copied for PHIs", false, false)

FunctionPass *llvm::createPhiConstantsPass() { return new PhiConstants; }

/// Returns the definition of the constant that \p Copy copies; null for other
/// copies.
static MachineInstr *getConstant(const MachineInstr &Copy) {
  const MachineFunction &MF = *Copy.getMF();
  if (!Copy.isFullCopy() || !Copy.getOperand(1).getReg().isVirtual())
    return nullptr;
  MachineInstr *Constant =
      MF.getRegInfo().getUniqueVRegDef(Copy.getOperand(1).getReg());
  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  return Constant && TII.isAsCheapAsAMove(*Constant) &&
                 TII.isTriviallyReMaterializable(*Constant)
             ? Constant
             : nullptr;
}

static void rematerialize(MachineInstr &Constant, MachineInstr &Copy) {
  MachineFunction &MF = *Copy.getMF();
  MachineRegisterInfo &MRI = MF.getRegInfo();
  const Register Source = Copy.getOperand(1).getReg();
  MF.getSubtarget().getInstrInfo()->reMaterialize(
      *Copy.getParent(), Copy, Copy.getOperand(0).getReg(), /*SubIdx=*/0,
      Constant, *MF.getSubtarget().getRegisterInfo());
  Copy.eraseFromParent();
  if (!MRI.use_nodbg_empty(Source))
    return;
  MRI.markUsesInDebugValueAsUndef(Source);
  Constant.eraseFromParent();
}

bool PhiConstants::runOnMachineFunction(MachineFunction &MF) {
  constexpr unsigned MinBlocks = 500;
  if (MF.size() < MinBlocks)
    return false;
  bool Changed = false;
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &Copy : make_early_inc_range(MBB))
      if (MachineInstr *Constant = getConstant(Copy)) {
        rematerialize(*Constant, Copy);
        Changed = true;
      }
  return Changed;
}
