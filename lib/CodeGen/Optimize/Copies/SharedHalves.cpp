//===- SharedHalves.cpp - Extract halves of registers without a move ------===//
//
// Half and full registers can share their storage: a full register consists of
// two half registers. Extracting the low or the high 16 bits then needs no
// instruction if the allocator assigns the result to that half of the source.
// This pass marks the candidates, truncations and shifts by 16, as
// EXTRACT_HALFREG:
//
//     %1:halfrc = CVTr %0 (u32 to u16)   =>   %1:halfrc = EXTRACT_HALFREG %0, 0
//
// Only for GL shaders with the global allocator, on chips with wide relative
// offsets, if enable-full-half-aliasing is set.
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

/// Returns 0 if \p MI only extracts the low half of its source, and 1 for the
/// high half.
static Optional<unsigned> getExtractedHalf(const MachineInstr &MI) {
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

/// Whether the allocator may assign the result of \p MI to a half of its
/// source. PHIs would coalesce either of them with other registers.
static bool canOverlap(const MachineInstr &MI) {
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
  // Limits the compile time of the allocator.
  constexpr unsigned MaxInBlock = 48;
  const MCInstrDesc &Extract =
      Block.getParent()->getSubtarget().getInstrInfo()->get(EXTRACT_HALFREG);
  unsigned Count = 0;
  for (MachineInstr &MI : make_early_inc_range(Block)) {
    const Optional<unsigned> Half = getExtractedHalf(MI);
    if (!Half || !canOverlap(MI))
      continue;
    BuildMI(Block, MI, MI.getDebugLoc(), Extract, MI.getOperand(0).getReg())
        .addReg(MI.getOperand(1).getReg())
        .addImm(*Half)
        .addImm(KGPUInstrInfo::getModifierVal(MI));
    MI.eraseFromParent();
    if (++Count == MaxInBlock)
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
