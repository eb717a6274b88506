//===- MemoryOffsets.cpp - Constants added to addresses -------------------===//
//
// Selection looks for constant offsets in the block of an access. Addresses
// that several blocks share come from further away, with an addition that
// every access has room for.
//
//   %q = IADDri %p, 8  =>  %x = ILOADg %p, 12
//   %x = ILOADg %q, 4
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Arithmetic/PlainInstructions.h"
#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool> FoldOffsets("enable-addropt", cl::init(true), cl::Hidden,
                                 cl::desc("Enable peephole address opt"));

/// The offset that an access adds to the address in \p Use; null if that is
/// anything else, or half of a long address.
static MachineOperand *getOffset(const MachineOperand &Use) {
  MachineInstr &User = const_cast<MachineInstr &>(*Use.getParent());
  const unsigned OpNo = User.getOperandNo(&Use);
  const auto IsAddress = [&](unsigned N) {
    return N < User.getDesc().getNumOperands() &&
           User.getDesc().OpInfo[N].OperandType == MCOI::OPERAND_MEMORY;
  };
  // A copy from one memory to another has less room.
  if (User.mayLoad() == User.mayStore() || !IsAddress(OpNo) ||
      !IsAddress(OpNo + 1) || (OpNo && IsAddress(OpNo - 1)) ||
      !User.getOperand(OpNo + 1).isImm())
    return nullptr;
  return &User.getOperand(OpNo + 1);
}

static bool fold(MachineInstr &Add) {
  MachineRegisterInfo &MRI = Add.getMF()->getRegInfo();
  if (!InstrKind(Add).is(IADDri, UADDri) || !isPlain(Add) ||
      !Add.getOperand(1).isReg() || !Add.getOperand(2).isImm())
    return false;
  const Register Sum = Add.getOperand(0).getReg(),
                 Base = Add.getOperand(1).getReg();
  if (!Sum.isVirtual() || !Base.isVirtual() ||
      MRI.getRegClass(Base) != MRI.getRegClass(Sum) ||
      KGPURI::isBound(MRI, Sum))
    return false;
  const int64_t Constant = Add.getOperand(2).getImm();
  SmallVector<std::pair<MachineOperand *, MachineOperand *>, 8> Accesses;
  for (MachineOperand &Use : MRI.use_nodbg_operands(Sum)) {
    MachineOperand *Offset = getOffset(Use);
    if (!Offset || !isInt<13>(Offset->getImm() + Constant))
      return false;
    Accesses.push_back({&Use, Offset});
  }
  for (auto [Use, Offset] : Accesses) {
    Use->setReg(Base);
    Offset->setImm(Offset->getImm() + Constant);
  }
  MRI.clearKillFlags(Base);
  return !Accesses.empty();
}

bool KGPU::foldMemoryOffsets(MachineFunction &MF) {
  if (!FoldOffsets)
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      Changed |= fold(MI);
  return Changed;
}
