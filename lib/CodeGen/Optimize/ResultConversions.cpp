//===- ResultConversions.cpp - Results in another width -------------------===//
//
// Most arithmetic can convert its result between half and full width while it
// writes it. A conversion behind it costs a slot and the wait for the value.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/ResultConversions.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/ALUInstrInfo.h"
#include "CodeGen/Target/Instr/MOVCVTInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool>
    NoFolding("no-dcvt-folding-ph", cl::Hidden, cl::init(false),
              cl::desc("No destination conversion folding (peephole)"));
static cl::opt<bool> EFUWidens(
    "enable-efu-fp16to32-dc", cl::Hidden, cl::init(false),
    cl::desc("Enable FP 16 to 32 destination conversion for EFU instructions"));

/// The same kind of number at the other width.
static unsigned getPartner(unsigned Type) { return Type ^ 1; }

/// Whether \p Conversion does what \p MI can do with its own result.
static bool matches(const MachineInstr &MI, const MachineInstr &Conversion) {
  if (!MOVCVTInstrInfo::isCVTInstr(Conversion) ||
      MOVCVTInstrInfo::isF2hpdInstr(Conversion))
    return false;
  const uint64_t Word = KGPUInstrInfo::getModifierVal(Conversion);
  if (Mod::Sat.get(Word) || Mod::Rounding.get(Word) || Mod::SrcMod[0].get(Word))
    return false;
  const unsigned Made = KGPUInstrInfo::getKGPUDataType(MI),
                 From = MOVCVTInstrInfo::getSrcDataType(Conversion),
                 To = MOVCVTInstrInfo::getDstDataType(Conversion);
  // Narrowing an integer does not ask for its sign.
  if ((Made == KGPU_DT_U32 && From == KGPU_DT_S32) ||
      (Made == KGPU_DT_S32 && From == KGPU_DT_U32))
    return To == getPartner(From);
  if (Made != From && !ALU2InstrInfo::isCompareInstruction(MI))
    return false;
  if (To == KGPU_DT_F32 && KGPUInstrInfo::isEFU(MI) && !EFUWidens)
    return false;
  return To == getPartner(From);
}

/// The only instruction that reads \p Reg, but for those that only tie it to
/// its neighbours.
static MachineInstr *getOnlyReader(const MachineRegisterInfo &MRI,
                                   Register Reg) {
  MachineInstr *Reader = nullptr;
  for (MachineOperand &Use : MRI.use_nodbg_operands(Reg)) {
    if (KGPUInstrInfo::isCombineInstruction(*Use.getParent()))
      continue;
    if (Reader)
      return nullptr;
    Reader = Use.getParent();
  }
  return Reader;
}

static bool fold(MachineInstr &MI) {
  MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  if (MI.getNumExplicitDefs() != 1 || !KGPUInstrInfo::isDstConvertAllowed(MI) ||
      KGPUInstrInfo::getModifierVal(MI) & Mod::DestConvert)
    return false;
  MachineOperand &Result = MI.getOperand(0);
  if (!Result.getReg().isVirtual() || KGPURI::isBound(MRI, Result.getReg()))
    return false;
  MachineInstr *Conversion = getOnlyReader(MRI, Result.getReg());
  if (!Conversion || !matches(MI, *Conversion))
    return false;
  const Register Converted = Conversion->getOperand(0).getReg();
  // Another block may be left before it comes to the conversion.
  if (!Converted.isVirtual() || Conversion->getParent() != MI.getParent())
    return false;
  Conversion->eraseFromParent();
  MRI.replaceRegWith(Result.getReg(), Converted);
  KGPUInstrInfo::setModifierVal(MI, KGPUInstrInfo::getModifierVal(MI) |
                                        Mod::DestConvert);
  return true;
}

bool KGPU::foldResultConversions(MachineFunction &MF) {
  if (NoFolding)
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (auto I = Block.begin(); I != Block.end(); ++I)
      Changed |= fold(*I);
  return Changed;
}
