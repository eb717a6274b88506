//===- AddsToMads.cpp - Turn adds into multiply-adds with a late addend ---===//
//
// Most instructions read an ALU result after four cycles, but a multiply-add
// reads its addend after two. So if an add waits for one operand, the other one
// is multiplied by 1, which shortens the critical path:
//
//   $r1 = FADDrr $r0, $r1    =>   $r1 = FMAD32irr 1.0, $r0, $r1
//
// Multiply-adds of 32-bit integers only read 24 bits of their factors, so this
// operand has to be known to fit.
//
// The first address of many kernels waits for two instructions: the add that
// computes the global ID, and the shift that scales it. There, the shift is
// distributed over the add, and the factor scales the local ID:
//
//   $r1 = IADDrr $ur3, $r0   =>   $r1 = ISHLri $ur3, 2
//   $r1 = ISHLri $r1, 2           $r1 = UMAD24irr 4, $r0, $r1
//
// Needs chips whose multiply-adds can encode an immediate.
//
// Without this, real programs run 2 % longer, and some kernels 20 %.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Optimize/Arithmetic/Mul24Operands.h"
#include "CodeGen/Optimize/Arithmetic/PlainInstructions.h"
#include "CodeGen/Schedule/InstructionOrder.h"
#include "CodeGen/Schedule/IssueDistance.h"
#include "CodeGen/Target/Instr/ALUImmediates.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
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
    KGPU::setPreservesCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char AddsToMads::ID;
INITIALIZE_PASS(AddsToMads, "kgpu-adds-to-mads", "Turn adds into multiply-adds",
                false, false)

FunctionPass *llvm::createAddsToMadsPass() { return new AddsToMads; }

/// A definition that is further away doesn't stall its use. In instructions.
static constexpr unsigned MaxDistance = 8;

//===----------------------------------------------------------------------===//
// Registers in a block
//===----------------------------------------------------------------------===//

namespace {
/// The registers that contain a local ID, which fits into 24 bits, while the
/// blocks are visited in layout order.
class LocalIDs {
public:
  void enterBlock(const MachineBasicBlock &Block);
  void stepForward(const MachineInstr &MI);
  bool contains(Register Reg) const { return is_contained(Registers, Reg); }

private:
  SmallVector<Register, 3> Registers;
  SmallPtrSet<const MachineBasicBlock *, 16> Visited;
};
} // namespace

void LocalIDs::enterBlock(const MachineBasicBlock &Block) {
  // A predecessor that hasn't been visited, such as a latch, may overwrite the
  // registers.
  if (!all_of(Block.predecessors(), [&](const MachineBasicBlock *Pred) {
        return Visited.count(Pred);
      }))
    Registers.clear();
  Visited.insert(&Block);
}

void LocalIDs::stepForward(const MachineInstr &MI) {
  if (KGPU::definesLocalIds(MI))
    for (const MachineOperand &MO : MI.defs())
      Registers.push_back(MO.getReg());
  else if (!KGPUInstrInfo::isFakeMove(MI))
    erase_if(Registers, [&](Register Reg) {
      return KGPU::mayAccess(MI, Reg, RegisterAccess::Write);
    });
}

//===----------------------------------------------------------------------===//
// Adds
//===----------------------------------------------------------------------===//

namespace {
/// An add, and the multiply-add that replaces it.
struct MadForm {
  unsigned Add, Mad;
  bool IsFloat;
  bool Is24Bit; ///< The factors have 24 bits.
  bool IsSub;
};
} // namespace

static constexpr MadForm MadForms[] = {
    {KGPU::FADDrr, KGPU::FMAD32irr, true, false, false},
    {KGPU::HFADDrr, KGPU::FMAD16irr, true, false, false},
    {KGPU::HIADDrr, KGPU::UMAD16Lirr, false, false, false},
    {KGPU::IADDrr, KGPU::IMAD24irr, false, true, false},
    {KGPU::UADDrr, KGPU::IMAD24irr, false, true, false},
    {KGPU::ISUBrr, KGPU::IMAD24irr, false, true, true},
};

/// Returns which source of \p MI, 0 or 1, is defined last, if by an ALU
/// instruction that stalls \p MI.
static Optional<unsigned> findLateSource(MachineInstr &MI) {
  const KGPU::RegisterWriter Writers[] = {
      KGPU::findWriter(MI, MI.getOperand(1).getReg(), MaxDistance),
      KGPU::findWriter(MI, MI.getOperand(2).getReg(), MaxDistance)};
  if (Writers[0].Distance == Writers[1].Distance)
    return None;
  const unsigned Late = Writers[1].Distance < Writers[0].Distance;
  return KGPU::isArithmetic(*Writers[Late].MI) ? Optional<unsigned>(Late)
                                               : None;
}

/// Replaces the add \p MI with a multiply-add whose addend is the source that
/// is defined last.
static bool convertToMad(MachineInstr &MI, const LocalIDs &Local) {
  const auto *Form = find_if(MadForms, [&](const MadForm &Form) {
    return Form.Add == MI.getOpcode();
  });
  if (Form == std::end(MadForms) ||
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
  if (Form->Is24Bit && !Local.contains(Factor.getReg())) {
    const KGPU::RegisterWriter From =
        KGPU::findWriter(MI, Factor.getReg(), /*Most=*/32);
    // With relative addressing, an instruction may write a register that it
    // doesn't name.
    if (!From.MI || !From.MI->definesRegister(Factor.getReg()) ||
        !KGPU::hasMul24Result(*From.MI))
      return false;
  }
  MachineFunction &MF = *MI.getMF();
  MachineInstrBuilder New =
      BuildMI(*MI.getParent(), MI, MI.getDebugLoc(),
              MF.getSubtarget().getInstrInfo()->get(Form->Mad),
              MI.getOperand(0).getReg());
  uint64_t Word = Mod::Default;
  if (Form->IsFloat) {
    New.addFPImm(ConstantFP::get(MF.getFunction().getContext(),
                                 Form->Add == KGPU::FADDrr
                                     ? APFloat(1.0f)
                                     : APFloat(APFloat::IEEEhalf(), 1)));
    Mod::SrcMod[1].set(Word, KGPUInstrInfo::getSrcModVal(MI, !*Late));
    Mod::SrcMod[2].set(Word, KGPUInstrInfo::getSrcModVal(MI, *Late));
  } else {
    New.addImm(Form->IsSub && !*Late ? -1 : 1);
    if (Form->IsSub && *Late)
      Word |= Mod::Neg2;
  }
  New.add(Factor).add(MI.getOperand(1 + *Late)).addImm(Word);
  MI.eraseFromParent();
  return true;
}

//===----------------------------------------------------------------------===//
// Scaled IDs
//===----------------------------------------------------------------------===//

/// Whether the next memory access uses the result of \p MI.
static bool isNextAddress(const MachineInstr &MI) {
  const auto End = MI.getParent()->instr_end();
  const auto Next = std::find_if(
      std::next(MI.getIterator()), End,
      [](const MachineInstr &Other) { return KGPUInstrInfo::isLDST(Other); });
  return Next != End && Next->readsRegister(MI.getOperand(0).getReg());
}

/// Returns the add of the group's first ID and a local ID that \p MI scales, or
/// null.
static MachineInstr *findScaledID(MachineInstr &MI, const LocalIDs &Local) {
  if (MI.getOpcode() != KGPU::ISHLri || !KGPU::isPlain(MI) ||
      !KGPU::isLegalImmediate(InstrKind(KGPU::UMAD24irr),
                              int64_t(1) << MI.getOperand(2).getImm()))
    return nullptr;
  MachineInstr *Add =
      KGPU::findWriter(MI, MI.getOperand(1).getReg(), MaxDistance).MI;
  return Add && Add->getOpcode() == KGPU::IADDrr && KGPU::isPlain(*Add) &&
                 Local.contains(Add->getOperand(2).getReg())
             ? Add
             : nullptr;
}

/// Distributes the shift \p MI over the add of a global ID. Returns the new
/// definition of its result, or null.
static MachineInstr *distributeShift(MachineInstr &MI, const LocalIDs &Local) {
  MachineInstr *Add = findScaledID(MI, Local);
  if (!Add)
    return nullptr;
  const Register Offset = MI.getOperand(0).getReg(),
                 ID = MI.getOperand(1).getReg(),
                 Group = Add->getOperand(1).getReg(),
                 Item = Add->getOperand(2).getReg();
  // The new shift defines the offset before the add already.
  if (KGPU::isAccessedBetween(*Add, MI, Offset) ||
      KGPURegisterInfo::areOverlappingRegs(Offset, Item))
    return nullptr;
  // If the ID has other uses, the add is kept, after the new shift. That costs
  // an instruction.
  const bool HasOtherUses =
      ID != Offset &&
      (!MI.getOperand(1).isKill() || KGPU::isAccessedBetween(*Add, MI, ID));
  if (HasOtherUses && (!isNextAddress(MI) ||
                       KGPURegisterInfo::areOverlappingRegs(Offset, Group)))
    return nullptr;
  MachineBasicBlock &Block = *MI.getParent();
  const TargetInstrInfo &TII =
      *Block.getParent()->getSubtarget().getInstrInfo();
  const int64_t Amount = MI.getOperand(2).getImm();
  BuildMI(Block, Add, MI.getDebugLoc(), TII.get(KGPU::ISHLri), Offset)
      .addReg(Group)
      .addImm(Amount)
      .addImm(Mod::Default);
  for (MachineInstr &Other : make_range(Add->getIterator(), MI.getIterator()))
    Other.clearRegisterKills(Item, nullptr);
  MachineInstr *New =
      BuildMI(Block, MI, MI.getDebugLoc(), TII.get(KGPU::UMAD24irr), Offset)
          .addImm(int64_t(1) << Amount)
          .addReg(Item)
          .addReg(Offset, RegState::Kill)
          .addImm(Mod::Default);
  if (!HasOtherUses)
    Add->eraseFromParent();
  MI.eraseFromParent();
  return New;
}

bool AddsToMads::runOnMachineFunction(MachineFunction &MF) {
  // Other chips need a register for the factor.
  if (!KGPU::hasNarrowImmediates(InstrKind(KGPU::FMAD32irr)))
    return false;
  const KGPU::PreambleSections &Preambles =
      KGPUTargetMachine::get(MF).Preambles;
  bool Changed = false;
  LocalIDs Local;
  for (MachineBasicBlock &Block : MF) {
    Local.enterBlock(Block);
    // Preambles may run on the scalar unit, which has no multiply-adds.
    if (Preambles.isInPreamble(Block)) {
      for (const MachineInstr &MI : Block)
        Local.stepForward(MI);
      continue;
    }
    for (MachineInstr &MI : make_early_inc_range(Block)) {
      if (const MachineInstr *New = distributeShift(MI, Local)) {
        Local.stepForward(*New);
        Changed = true;
        continue;
      }
      Local.stepForward(MI);
      Changed |= convertToMad(MI, Local);
    }
  }
  return Changed;
}
