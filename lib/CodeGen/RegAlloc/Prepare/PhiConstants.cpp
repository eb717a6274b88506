//===- PhiConstants.cpp - Constants that meet where blocks join -----------===//
//
// Where the cases of a large switch or a chain of conditions meet, a register
// gets a constant from each by a copy. The coalescer gives up on registers with
// hundreds of definitions and makes the constant again in place of the copy,
// but looks at all of them each time. In large functions it finds no such
// copies.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Prepare/BeforeAllocation.h"
#include "Passes.h"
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
    AU.setPreservesCFG();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace

char PhiConstants::ID;
INITIALIZE_PASS(PhiConstants, "kgpu-phi-constants", "Copied constants", false,
                false)

FunctionPass *llvm::createPhiConstantsPass() { return new PhiConstants; }

/// The instruction that makes the constant which \p Copy copies; null for
/// other copies.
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
  constexpr unsigned ManyBlocks = 500;
  if (MF.size() < ManyBlocks)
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
