//===- MemoryOffsets.cpp - Fold offsets into loads and stores -------------===//
//
// Selection can't fold every offset that is added in another block than that of
// the access. This pass folds more of them:
//
//   %q = IADDri %p, 8  =>  %x = ILOADg %p, 12
//   %x = ILOADg %q, 4
//
// All uses have to be accesses whose offset still fits into 13 bits with its
// sign, so that the addition becomes dead.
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

/// Returns the offset operand of the access that uses \p Use as its address,
/// or null for any other use, also as one half of a 64-bit address.
static MachineOperand *getOffset(const MachineOperand &Use) {
  MachineInstr &User = const_cast<MachineInstr &>(*Use.getParent());
  const unsigned OpNo = User.getOperandNo(&Use);
  const auto IsAddress = [&](unsigned N) {
    return N < User.getDesc().getNumOperands() &&
           User.getDesc().OpInfo[N].OperandType == MCOI::OPERAND_MEMORY;
  };
  // Copies between address spaces have shorter offsets.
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
  const Register Address = Add.getOperand(0).getReg(),
                 Base = Add.getOperand(1).getReg();
  if (!Address.isVirtual() || !Base.isVirtual() ||
      MRI.getRegClass(Base) != MRI.getRegClass(Address) ||
      KGPURI::isBound(MRI, Address))
    return false;
  const int64_t Constant = Add.getOperand(2).getImm();
  SmallVector<std::pair<MachineOperand *, MachineOperand *>, 8> Accesses;
  for (MachineOperand &Use : MRI.use_nodbg_operands(Address)) {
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
