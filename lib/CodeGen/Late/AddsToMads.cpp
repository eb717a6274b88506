//===- AddsToMads.cpp - Sums that shorten the critical path ---------------===//
//
// A result takes four cycles to its reader, but only two to a multiply-add that
// adds it to a product. So where a sum waits for one of its sources, the other
// one is multiplied by 1:
//
//   $r1 = FADDrr $r0, $r1    =>   $r1 = FMAD32irr 1.0, $r0, $r1
//
// The first address of nearly every kernel waits for two instructions: the sum
// that is the global id, and the shift that makes an offset of it. Here the
// factor does the shift:
//
//   $r1 = IADDrr $ur3, $r0   =>   $r1 = ISHLri $ur3, 2
//   $r1 = ISHLri $r1, 2           $r1 = UMAD24irr 4, $r0, $r1
//
// Without this, real programs take 2 % longer, and single kernels 20 %.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Optimize/Arithmetic/Mul24Operands.h"
#include "CodeGen/Optimize/Arithmetic/PlainInstructions.h"
#include "CodeGen/Schedule/InstructionOrder.h"
#include "CodeGen/Schedule/IssueDistance.h"
#include "CodeGen/Target/Instr/EmbeddedNumbers.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Passes.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/IR/Constants.h"

using namespace llvm;
using KGPU::RegisterAccess;

namespace llvm {
class AddsToMads : public MachineFunctionPass {
public:
  static char ID;
  AddsToMads() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char AddsToMads::ID;
INITIALIZE_PASS(AddsToMads, "kgpu-adds-to-mads",
                "Sums whose last source may come late", false, false)

FunctionPass *llvm::createAddsToMadsPass() { return new AddsToMads; }

/// Instructions in front of a reader among which a writer can make it wait.
static constexpr unsigned MostBetween = 8;

//===----------------------------------------------------------------------===//
// Registers in a block
//===----------------------------------------------------------------------===//

namespace {
/// The registers that hold where a work-item is in its group, in the order of
/// the blocks. That is a small number.
class LocalIds {
public:
  void enter(const MachineBasicBlock &Block);
  void pass(const MachineInstr &MI);
  bool contains(Register Reg) const { return is_contained(Registers, Reg); }

private:
  SmallVector<Register, 3> Registers;
  SmallPtrSet<const MachineBasicBlock *, 16> Passed;
};
} // namespace

void LocalIds::enter(const MachineBasicBlock &Block) {
  // Nobody has looked at what the rest of a loop writes.
  if (!all_of(Block.predecessors(), [&](const MachineBasicBlock *Before) {
        return Passed.count(Before);
      }))
    Registers.clear();
  Passed.insert(&Block);
}

void LocalIds::pass(const MachineInstr &MI) {
  if (KGPU::givesLocalId(MI))
    for (const MachineOperand &MO : MI.defs())
      Registers.push_back(MO.getReg());
  else if (!KGPUInstrInfo::isFakeMove(MI))
    erase_if(Registers, [&](Register Reg) {
      return KGPU::mayAccess(MI, Reg, RegisterAccess::Write);
    });
}

//===----------------------------------------------------------------------===//
// Sums
//===----------------------------------------------------------------------===//

namespace {
/// A sum, and how to multiply one of its sources by 1 on the way.
struct LinearForm {
  unsigned Sum, MultiplyAdd;
  bool IsFloat;
  bool IsShort; ///< Only 24 bits of a factor count.
  bool IsDifference;
};
} // namespace

static constexpr LinearForm Sums[] = {
    {KGPU::FADDrr, KGPU::FMAD32irr, true, false, false},
    {KGPU::HFADDrr, KGPU::FMAD16irr, true, false, false},
    {KGPU::HIADDrr, KGPU::UMAD16Lirr, false, false, false},
    {KGPU::IADDrr, KGPU::IMAD24irr, false, true, false},
    {KGPU::UADDrr, KGPU::IMAD24irr, false, true, false},
    {KGPU::ISUBrr, KGPU::IMAD24irr, false, true, true},
};

/// The source that \p MI waits for alone, or none.
static Optional<unsigned> findLateSource(MachineInstr &MI) {
  const KGPU::RegisterWriter Writers[] = {
      KGPU::findWriter(MI, MI.getOperand(1).getReg(), MostBetween),
      KGPU::findWriter(MI, MI.getOperand(2).getReg(), MostBetween)};
  if (Writers[0].Distance == Writers[1].Distance)
    return None;
  const unsigned Late = Writers[1].Distance < Writers[0].Distance;
  return KGPU::isArithmetic(*Writers[Late].MI) ? Optional<unsigned>(Late)
                                               : None;
}

static bool delaySource(MachineInstr &MI, const LocalIds &Local) {
  const auto *Form = find_if(
      Sums, [&](const LinearForm &Form) { return Form.Sum == MI.getOpcode(); });
  if (Form == std::end(Sums) ||
      !KGPU::isPlain(MI, Form->IsFloat ? Mod::Neg0 | Mod::Neg1 : 0) ||
      any_of(make_range(MI.operands_begin(), MI.operands_begin() + 3),
             [](const MachineOperand &MO) {
               return !KGPURegisterInfo::isGeneralReg(MO.getReg());
             }))
    return false;
  const Optional<unsigned> Late = findLateSource(MI);
  if (!Late)
    return false;
  const MachineOperand &Factor = MI.getOperand(1 + !*Late);
  if (Form->IsShort && !Local.contains(Factor.getReg())) {
    const KGPU::RegisterWriter From =
        KGPU::findWriter(MI, Factor.getReg(), /*Most=*/32);
    // What reads a register by an index might have written this one.
    if (!From.MI || !From.MI->definesRegister(Factor.getReg()) ||
        !KGPU::hasShortResult(*From.MI))
      return false;
  }
  MachineFunction &MF = *MI.getMF();
  MachineInstrBuilder New =
      BuildMI(*MI.getParent(), MI, MI.getDebugLoc(),
              MF.getSubtarget().getInstrInfo()->get(Form->MultiplyAdd),
              MI.getOperand(0).getReg());
  uint64_t Word = Mod::Default;
  if (Form->IsFloat) {
    New.addFPImm(ConstantFP::get(MF.getFunction().getContext(),
                                 Form->Sum == KGPU::FADDrr
                                     ? APFloat(1.0f)
                                     : APFloat(APFloat::IEEEhalf(), 1)));
    Mod::SrcMod[1].set(Word, KGPUInstrInfo::getSrcModVal(MI, !*Late));
    Mod::SrcMod[2].set(Word, KGPUInstrInfo::getSrcModVal(MI, *Late));
  } else {
    New.addImm(Form->IsDifference && !*Late ? -1 : 1);
    if (Form->IsDifference && *Late)
      Word |= Mod::Neg2;
  }
  New.add(Factor).add(MI.getOperand(1 + *Late)).addImm(Word);
  MI.eraseFromParent();
  return true;
}

//===----------------------------------------------------------------------===//
// Scaled ids
//===----------------------------------------------------------------------===//

/// Whether the next access to memory waits for \p MI.
static bool isNextAddress(const MachineInstr &MI) {
  const auto End = MI.getParent()->instr_end();
  const auto Next = std::find_if(
      std::next(MI.getIterator()), End,
      [](const MachineInstr &Other) { return KGPUInstrInfo::isLDST(Other); });
  return Next != End && Next->readsRegister(MI.getOperand(0).getReg());
}

/// The sum of a group's first id and a local one that \p MI scales, or null.
static MachineInstr *findScaledId(MachineInstr &MI, const LocalIds &Local) {
  if (MI.getOpcode() != KGPU::ISHLri || !KGPU::isPlain(MI) ||
      !KGPU::isEmbedded(InstrKind(KGPU::UMAD24irr),
                        int64_t(1) << MI.getOperand(2).getImm()))
    return nullptr;
  MachineInstr *Sum =
      KGPU::findWriter(MI, MI.getOperand(1).getReg(), MostBetween).MI;
  return Sum && Sum->getOpcode() == KGPU::IADDrr && KGPU::isPlain(*Sum) &&
                 Local.contains(Sum->getOperand(2).getReg())
             ? Sum
             : nullptr;
}

/// Returns what gives the result of \p MI instead, or null.
static MachineInstr *scaleEarly(MachineInstr &MI, const LocalIds &Local) {
  MachineInstr *Sum = findScaledId(MI, Local);
  if (!Sum)
    return nullptr;
  const Register Offset = MI.getOperand(0).getReg(),
                 Id = MI.getOperand(1).getReg(),
                 Group = Sum->getOperand(1).getReg(),
                 Item = Sum->getOperand(2).getReg();
  // The shifted part takes the place of the offset from in front of the sum.
  if (KGPU::isAccessedBetween(*Sum, MI, Offset) ||
      KGPURegisterInfo::areOverlappingRegs(Offset, Item))
    return nullptr;
  // Where others read the id, there is one instruction more, and the sum still
  // reads the group's part.
  const bool HasReaders =
      Id != Offset &&
      (!MI.getOperand(1).isKill() || KGPU::isAccessedBetween(*Sum, MI, Id));
  if (HasReaders && (!isNextAddress(MI) ||
                     KGPURegisterInfo::areOverlappingRegs(Offset, Group)))
    return nullptr;
  MachineBasicBlock &Block = *MI.getParent();
  const TargetInstrInfo &TII =
      *Block.getParent()->getSubtarget().getInstrInfo();
  const int64_t Amount = MI.getOperand(2).getImm();
  BuildMI(Block, Sum, MI.getDebugLoc(), TII.get(KGPU::ISHLri), Offset)
      .addReg(Group)
      .addImm(Amount)
      .addImm(Mod::Default);
  for (MachineInstr &Other : make_range(Sum->getIterator(), MI.getIterator()))
    Other.clearRegisterKills(Item, nullptr);
  MachineInstr *New =
      BuildMI(Block, MI, MI.getDebugLoc(), TII.get(KGPU::UMAD24irr), Offset)
          .addImm(int64_t(1) << Amount)
          .addReg(Item)
          .addReg(Offset, RegState::Kill)
          .addImm(Mod::Default);
  if (!HasReaders)
    Sum->eraseFromParent();
  MI.eraseFromParent();
  return New;
}

bool AddsToMads::runOnMachineFunction(MachineFunction &MF) {
  // Other chips would need a register for the factor.
  if (!KGPU::hasShortImmediates(InstrKind(KGPU::FMAD32irr)))
    return false;
  const KGPU::PreambleSections &Preambles =
      KGPUTargetMachine::get(MF).Preambles;
  bool Changed = false;
  LocalIds Local;
  for (MachineBasicBlock &Block : MF) {
    Local.enter(Block);
    // The scalar unit, which runs these, has no multiply-adds.
    if (Preambles.isInPreamble(Block)) {
      for (const MachineInstr &MI : Block)
        Local.pass(MI);
      continue;
    }
    for (MachineInstr &MI : make_early_inc_range(Block)) {
      if (const MachineInstr *New = scaleEarly(MI, Local)) {
        Local.pass(*New);
        Changed = true;
        continue;
      }
      Local.pass(MI);
      Changed |= delaySource(MI, Local);
    }
  }
  return Changed;
}
