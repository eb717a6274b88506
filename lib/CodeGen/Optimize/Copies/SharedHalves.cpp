//===- SharedHalves.cpp - Half registers inside full ones -----------------===//
//
// In a single pool two half registers are the storage of a full one. To take
// the low or the high half of a number is then no work, if the allocator gives
// the result the right one of the two.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool> ShareHalves("enable-full-half-aliasing", cl::init(false),
                                 cl::Hidden,
                                 cl::desc("Enable full half aliasing"));

/// Which half of its source \p MI takes, if it does nothing else.
static Optional<unsigned> getHalf(const MachineInstr &MI) {
  const uint64_t Word = KGPUInstrInfo::getModifierVal(MI);
  switch (MI.getOpcode()) {
  case CVTr: {
    const uint64_t Types = MI.getOperand(2).getImm();
    const unsigned From = Types >> 8 & 0xFF, To = Types & 0xFF;
    if ((From == KGPU_DT_U32 || From == KGPU_DT_S32) &&
        (To == KGPU_DT_U16 || To == KGPU_DT_S16) && !Mod::Sat.get(Word))
      return 0;
    return None;
  }
  case ASHRri:
  case ISHRri:
    if (MI.getOperand(2).isImm() && MI.getOperand(2).getImm() == 16 &&
        Mod::DestConvert.get(Word) && !Mod::SrcMod[0].get(Word))
      return 1;
    return None;
  default:
    return None;
  }
}

static bool isPhi(const MachineInstr &MI) { return MI.isPHI(); }

/// Whether both registers can be one storage: each has a single value, and the
/// allocator is free to choose.
static bool mayShare(const MachineInstr &MI) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  const Register Half = MI.getOperand(0).getReg(),
                 Full = MI.getOperand(1).getReg();
  if (!Half.isVirtual() || !Full.isVirtual() ||
      MRI.getRegClass(Half) != &HalfRCRegClass ||
      MRI.getRegClass(Full) != &FullRCRegClass)
    return false;
  const unsigned Kind = KGPURI::getKind(MRI, Half);
  const MachineInstr *Def = MRI.getUniqueVRegDef(Full);
  return Kind != KGPURI::RegAgg && Kind != KGPURI::RegConst && Def &&
         !Def->isPHI() && none_of(MRI.use_nodbg_instructions(Half), isPhi);
}

static bool markSharedHalves(MachineBasicBlock &Block) {
  // More would keep the allocator busy for too long.
  constexpr unsigned MostInBlock = 48;
  const MCInstrDesc &Extract =
      Block.getParent()->getSubtarget().getInstrInfo()->get(EXTRACT_HALFREG);
  unsigned Count = 0;
  for (MachineInstr &MI : make_early_inc_range(Block)) {
    const Optional<unsigned> Half = getHalf(MI);
    if (!Half || !mayShare(MI))
      continue;
    BuildMI(Block, MI, MI.getDebugLoc(), Extract, MI.getOperand(0).getReg())
        .addReg(MI.getOperand(1).getReg())
        .addImm(*Half)
        .addImm(KGPUInstrInfo::getModifierVal(MI));
    MI.eraseFromParent();
    if (++Count == MostInBlock)
      break;
  }
  return Count;
}

bool KGPU::markSharedHalves(MachineFunction &MF) {
  const CompileOptions &Opts = KGPUTargetMachine::get(MF).CompileOpts;
  if (!ShareHalves || !Opts.Program.isGL() || Opts.Program.isKernel() ||
      !Opts.EnableSinglePool || Opts.RegAllocKind != RegAlloc_Global ||
      !getTargetFeatureFlag(KF_WIDE_RELATIVE_OFFSET))
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    Changed |= ::markSharedHalves(Block);
  return Changed;
}
