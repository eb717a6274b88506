//===- Rematerialize.cpp - Rematerialisation from constants ---------------===//
//
// A spilled value that is cheap to compute from immediates and constant
// registers may need no spill slot. The instructions that compute it are cloned
// where the value would be reloaded:
//
//   %1 = MOV 3                   %1 = MOV 3
//   %2 = ADD %1, c0.x            %2 = ADD %1, c0.x
//   ...                   =>     ...
//   use %2, reloaded             %3 = MOV 3
//                                %3 = ADD %3, c0.x
//                                use %3
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Global/GlobalAllocator.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool>
    EnableRemat("gra-remat-ci", cl::init(true), cl::Hidden,
                cl::desc("Enable CREG/IMM-based rematerialization"));
static cl::opt<unsigned>
    MaxLength("kgpu-globalra-max-remat-depth", cl::init(11), cl::Hidden,
              cl::desc("Specify max depth of rematerialization (0 = disable "
                       "remat)"));

static bool isConstant(Register Reg, const MachineRegisterInfo &MRI) {
  return Reg.isPhysical() && Reg >= XC0_0 && MRI.isConstantPhysReg(Reg);
}

static bool isAnyMove(const MachineInstr &MI) {
  return InstrKind(MI).is(FMOVri, FMOVrr, HFMOVri, HFMOVrr) ||
         InstrKind(MI).is(HIMOVri, HIMOVrr, IMOVri, IMOVrr);
}

/// Whether \p MI can be cloned: it uses only constants and at most one register
/// of the same class as its result, which is returned in \p Source. The clones
/// can then compute everything in a single register.
static bool isRematStep(const MachineInstr &MI, const MachineRegisterInfo &MRI,
                        Register &Source) {
  // Inputs of pixel shaders are only available for some time.
  if (MI.mayLoadOrStore() || MI.hasUnmodeledSideEffects() ||
      KGPUInstrInfo::isInterpolationInstr(MI))
    return false;
  const KGPUInstrClass Class = KGPUInstrInfo::getInstrClass(MI);
  if (!MI.isCopy() && !isAnyMove(MI) && Class != KIC_ALU2 &&
      Class != KIC_ALU3 && Class != KIC_EFU)
    return false;
  Source = Register();
  const TargetRegisterClass *RC = MRI.getRegClass(MI.getOperand(0).getReg());
  for (const MachineOperand &MO : drop_begin(MI.operands())) {
    if (MO.isImm() || MO.isFPImm())
      continue;
    if (!MO.isReg() || MO.isDef() || MO.isTied())
      return false;
    const Register Reg = MO.getReg();
    if (isConstant(Reg, MRI))
      continue;
    if (!Reg.isVirtual() || (Source && Source != Reg) ||
        MRI.getRegClass(Reg) != RC)
      return false;
    Source = Reg;
  }
  return true;
}

void KGPUGlobalRegAlloc::findRematerialization(Interval &I) const {
  const TargetRegisterClass *RC = MRI->getRegClass(I.Reg);
  if (!EnableRemat || (RC != &FullRCRegClass && RC != &HalfRCRegClass))
    return;
  for (Register Next = I.Reg; Next;) {
    const MachineInstr *Def = MRI->getUniqueVRegDef(Next);
    if (!Def || I.RematInstrs.size() == MaxLength ||
        !isRematStep(*Def, *MRI, Next)) {
      I.RematInstrs.clear();
      return;
    }
    I.RematInstrs.push_back(Def);
  }
  std::reverse(I.RematInstrs.begin(), I.RematInstrs.end());
}

void KGPUGlobalRegAlloc::rematerialize(MachineBasicBlock::iterator Before,
                                       const Interval &I) {
  for (const MachineInstr *Model : I.RematInstrs) {
    MachineInstr *MI = MF->CloneMachineInstr(Model);
    Before->getParent()->insert(Before, MI);
    for (MachineOperand &MO : MI->operands())
      if (MO.isReg() && !isConstant(MO.getReg(), *MRI))
        MO.setReg(I.Phys);
  }
}
