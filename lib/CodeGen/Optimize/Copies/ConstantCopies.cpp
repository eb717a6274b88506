//===- ConstantCopies.cpp - Propagate constant registers into their uses --===//
//
// Selection copies constant registers to general ones. This pass makes the
// users read the constant register instead, where possible. $xc28_0 is the
// constant register c28.x:
//
//      %1 = COPY $xc28_0
//      %2 = IADDri %1, 1     =>   %2 = IADDri $xc28_0, 1
//
// If a user in another block needs a general register, the copy can be repeated
// in its block, which shortens the live range.
//
// Kernels can load new data into constant registers. Copies of such a register
// are only folded if all uses are in the same block, and no load follows there.
//
//===----------------------------------------------------------------------===//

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

/// A copy of a constant register to a virtual one.
class ConstantCopy {
public:
  explicit ConstantCopy(MachineInstr &Copy)
      : Copy(Copy), MRI(Copy.getMF()->getRegInfo()),
        Value(Copy.getOperand(0).getReg()),
        Constant(Copy.getOperand(1).getReg()) {}
  /// Returns true if the copy is dead afterwards.
  bool fold();

private:
  bool foldIntoAssembly();
  bool isUnchangedAtUses() const;
  bool hasOnlyScalarUses() const;
  bool foldIntoUse(MachineOperand &Use);
  bool foldBySwappingSources(MachineOperand &Use);
  bool copyInBlockOf(MachineOperand &Use);

  MachineInstr &Copy;
  MachineRegisterInfo &MRI;
  const Register Value, Constant;
  DenseMap<MachineBasicBlock *, Register> LocalCopies;
};

} // namespace

/// Constraints of inline assembly request constant registers. Folds only if all
/// uses of the copy are such operands.
bool ConstantCopy::foldIntoAssembly() {
  if (!all_of(MRI.use_nodbg_operands(Value), KGPU::requiresConstantReg))
    return false;
  for (MachineOperand &Use :
       make_early_inc_range(MRI.use_nodbg_operands(Value))) {
    Use.setIsKill(false);
    Use.setReg(Constant);
  }
  return true;
}

/// Kernels can load new data into constant registers. The uses still read the
/// same value if they are in the block of the copy, and no such load follows
/// there. Registers that only the preamble writes never change afterwards.
bool ConstantCopy::isUnchangedAtUses() const {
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

/// Whether no use needs the register tuple that the copy belongs to: all uses
/// are arithmetic that can read the constant register.
bool ConstantCopy::hasOnlyScalarUses() const {
  return all_of(MRI.use_nodbg_operands(Value), [](const MachineOperand &Use) {
    const MachineInstr &User = *Use.getParent();
    return KGPUInstrInfo::isALU(User) && !User.mayLoadOrStore() &&
           KGPUInstrInfo::isOpdConstAllowed(User, User.getOperandNo(&Use));
  });
}

bool ConstantCopy::foldIntoUse(MachineOperand &Use) {
  MachineInstr &User = *Use.getParent();
  if (!KGPUInstrInfo::isOpdConstAllowed(User, User.getOperandNo(&Use)))
    return false;
  Use.setIsKill(false);
  Use.setReg(Constant);
  return true;
}

/// Of the first two sources of a three-source instruction, only the first may
/// be a constant register: commutes them.
bool ConstantCopy::foldBySwappingSources(MachineOperand &Use) {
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

/// Copies the constant register again in the block of \p Use, so that no
/// general register is live between the blocks.
bool ConstantCopy::copyInBlockOf(MachineOperand &Use) {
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
  if (KGPURI::isBound(MRI, Value) && !hasOnlyScalarUses())
    return false;
  if (!isUnchangedAtUses())
    return false;
  if (foldIntoAssembly())
    return true;
  bool IsNeeded = false;
  for (MachineOperand &Use :
       make_early_inc_range(MRI.use_nodbg_operands(Value))) {
    MachineInstr &User = *Use.getParent();
    if (ALU3InstrInfo::isShiftMaskMergeInstr(User, /*ShiftsOnly=*/false) ||
        KGPUInstrInfo::isLMBroadcastInstruction(InstrKind(User)))
      return false;
    IsNeeded |=
        !foldIntoUse(Use) && !foldBySwappingSources(Use) && !copyInBlockOf(Use);
  }
  return !IsNeeded;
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
