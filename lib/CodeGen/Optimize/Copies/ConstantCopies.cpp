//===- ConstantCopies.cpp - Constant registers as operands ----------------===//

#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/InlineAssembly.h"
#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool> EnableCLConst("cl-const-enable", cl::Hidden,
                                   cl::init(true),
                                   cl::desc("Enable cl constant opt"));

namespace {

/// One copy of a constant register and those who read it.
class ConstantCopy {
public:
  explicit ConstantCopy(MachineInstr &Copy)
      : Copy(Copy), MRI(Copy.getMF()->getRegInfo()),
        Value(Copy.getOperand(0).getReg()),
        Constant(Copy.getOperand(1).getReg()) {}
  /// True if the copy can go.
  bool fold();

private:
  bool readInAssembly();
  bool mayMove() const;
  bool isReadAlone() const;
  bool readDirectly(MachineOperand &Use);
  bool readInExchange(MachineOperand &Use);
  bool readFromLocalCopy(MachineOperand &Use);

  MachineInstr &Copy;
  MachineRegisterInfo &MRI;
  const Register Value, Constant;
  DenseMap<MachineBasicBlock *, Register> LocalCopies;
};

} // namespace

/// Assembly says which of its operands want constant registers. The register
/// may only go if no other operand of it needs a general one.
bool ConstantCopy::readInAssembly() {
  if (!all_of(MRI.use_nodbg_operands(Value), KGPU::wantsConstant))
    return false;
  for (MachineOperand &Use :
       make_early_inc_range(MRI.use_nodbg_operands(Value))) {
    Use.setIsKill(false);
    Use.setReg(Constant);
  }
  return true;
}

/// Kernels can load new data into constant registers. Readers see what the copy
/// sees if they share its block, and no such load follows there. What a
/// preamble writes never changes again.
bool ConstantCopy::mayMove() const {
  if (all_of(MRI.def_instructions(Constant), [](const MachineInstr &Writer) {
        return KGPUInstrInfo::isSTC(Writer);
      }))
    return true;
  MachineBasicBlock &Block = *Copy.getParent();
  return all_of(MRI.use_nodbg_instructions(Value),
                [&](const MachineInstr &User) {
                  return User.getParent() == &Block && !User.isPHI();
                }) &&
         none_of(make_range(MachineBasicBlock::iterator(Copy), Block.end()),
                 [this](const MachineInstr &MI) {
                   return MI.modifiesRegister(Constant);
                 });
}

/// Whether all readers take the value alone, though it is part of a vector:
/// then each can read the constant register.
bool ConstantCopy::isReadAlone() const {
  return all_of(MRI.use_nodbg_operands(Value), [](const MachineOperand &Use) {
    const MachineInstr &User = *Use.getParent();
    return KGPUInstrInfo::isALU(User) && !User.mayLoadOrStore() &&
           KGPUInstrInfo::isOpdConstAllowed(User, User.getOperandNo(&Use));
  });
}

bool ConstantCopy::readDirectly(MachineOperand &Use) {
  MachineInstr &User = *Use.getParent();
  if (!KGPUInstrInfo::isOpdConstAllowed(User, User.getOperandNo(&Use)))
    return false;
  Use.setIsKill(false);
  Use.setReg(Constant);
  return true;
}

/// Of the first two sources of an instruction with three, only the first may be
/// a constant register.
bool ConstantCopy::readInExchange(MachineOperand &Use) {
  MachineInstr &User = *Use.getParent();
  if (KGPUInstrInfo::getInstrClass(User) != KIC_ALU3 ||
      !ALU3InstrInfo::canSwapFirstTwoSrcs(User))
    return false;
  const int First = KGPUInstrInfo::getISASrcOpdLoc(User, 0).First;
  const int Second = KGPUInstrInfo::getISASrcOpdLoc(User, 1).First;
  if (int(User.getOperandNo(&Use)) != Second)
    return false;
  MachineOperand &Other = User.getOperand(First);
  const uint64_t Word = KGPUInstrInfo::getModifierVal(User);
  if (!Other.isReg() || !Other.getReg().isVirtual() ||
      Other.getReg() == Value || !KGPUInstrInfo::isGPROpd(User, First) ||
      !KGPUInstrInfo::isOpdConstAllowed(User, First) ||
      Mod::SrcMod[0].get(Word) != Mod::SrcMod[1].get(Word))
    return false;
  Use.setReg(Other.getReg());
  Other.setIsKill(false);
  Other.setReg(Constant);
  return true;
}

/// Costs no register on the path to another block.
bool ConstantCopy::readFromLocalCopy(MachineOperand &Use) {
  MachineInstr &User = *Use.getParent();
  MachineBasicBlock &Block = *User.getParent();
  if (&Block == Copy.getParent() || User.isPHI())
    return false;
  Register &Local = LocalCopies[&Block];
  if (!Local) {
    Local = MRI.createVirtualRegister(MRI.getRegClass(Value));
    const auto FirstUser = find_if(Block, [this](const MachineInstr &MI) {
      return !MI.isPHI() && !MI.isDebugInstr() &&
             MI.readsVirtualRegister(Value);
    });
    BuildMI(Block, FirstUser, Copy.getDebugLoc(), Copy.getDesc(), Local)
        .addReg(Constant);
  }
  Use.setReg(Local);
  return true;
}

bool ConstantCopy::fold() {
  if (KGPURI::isBound(MRI, Value) && !isReadAlone())
    return false;
  if (!mayMove())
    return false;
  if (readInAssembly())
    return true;
  bool Stays = false;
  for (MachineOperand &Use :
       make_early_inc_range(MRI.use_nodbg_operands(Value))) {
    MachineInstr &User = *Use.getParent();
    if (ALU3InstrInfo::isShiftMaskMergeInstr(User, /*ShiftsOnly=*/false) ||
        KGPUInstrInfo::isLMBroadcastInstruction(InstrKind(User)))
      return false;
    Stays |=
        !readDirectly(Use) && !readInExchange(Use) && !readFromLocalCopy(Use);
  }
  return !Stays;
}

bool KGPU::foldConstantCopies(MachineFunction &MF) {
  if (!EnableCLConst)
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block)) {
      if (!MI.isCopy() || !MI.getOperand(0).getReg().isVirtual() ||
          !MI.getOperand(1).getReg().isPhysical() ||
          !KGPURegisterInfo::isConstReg(MI.getOperand(1).getReg()))
        continue;
      Changed = true;
      if (ConstantCopy(MI).fold())
        MI.eraseFromParent();
    }
  return Changed;
}
