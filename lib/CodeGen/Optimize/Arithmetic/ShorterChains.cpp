//===- ShorterChains.cpp - Arithmetic that waits for less -----------------===//
//
// Most kernels begin by computing an address from their global id, and have
// nothing else to do until it is there:
//
//   id = local_id + offset          scaled = offset << 2
//   address = id << 2               address = local_id * 4 + scaled
//
// The second form takes one instruction more if somebody else reads the id, but
// two cycles less: a multiply-addition reads its addend late. Sums with
// products and of floats gain by that, too.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Arithmetic/ShorterChains.h"
#include "Chip/TargetFeatures.h"
#include "CodeGen/Optimize/Arithmetic/PlainInstructions.h"
#include "CodeGen/Schedule/BranchFiller.h"
#include "CodeGen/Schedule/BusyCycles.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Constants.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Bounds the time for long blocks.
static constexpr unsigned MostTried = 16;

namespace {

class ChainShortener {
public:
  explicit ChainShortener(MachineBasicBlock &Block)
      : Block(Block), MF(*Block.getParent()), MRI(MF.getRegInfo()),
        TII(*MF.getSubtarget().getInstrInfo()) {}
  bool run();

private:
  /// These compute in front of \p MI what it does, in another way that may be
  /// shorter if its source \p Src comes late or is a product. Null without one.
  MachineInstr *scaleTerms(MachineInstr &MI, unsigned Src);
  MachineInstr *addToMultiple(MachineInstr &MI, unsigned Src);
  MachineInstr *addToProduct(MachineInstr &MI, unsigned Src);
  MachineInstr *addFloatLate(MachineInstr &MI, unsigned Src);

  MachineInstr *getDef(Register Reg) const;
  MachineInstr *getProducer(const MachineInstr &MI, unsigned Src) const;
  MachineInstrBuilder build(MachineInstr &MI, unsigned Opcode) const;
  MachineOperand copy(const MachineOperand &Source) const;
  bool isConstant(const MachineOperand &MO) const {
    return MO.isReg() && KGPUOperandQueries::isConstReg(MRI, MO.getReg());
  }
  bool isShort(const MachineOperand &MO) const;
  bool isSame(const MachineOperand &A, const MachineOperand &B) const;
  bool haveSameFactors(const MachineInstr &A, const MachineInstr &B) const;
  bool isPrivateAddress(Register Reg) const;

  /// An instruction that is out of its block, and what followed it.
  using Removed = std::pair<MachineInstr *, MachineBasicBlock::iterator>;
  SmallVector<Removed, 4> remove(MachineInstr &MI);
  void erase(ArrayRef<Removed> Instructions);
  bool replace(MachineInstr &MI, MachineInstr &New);

  MachineBasicBlock &Block;
  MachineFunction &MF;
  MachineRegisterInfo &MRI;
  const TargetInstrInfo &TII;
  unsigned Cycles = 0; ///< That the block takes.
};

} // namespace

//===----------------------------------------------------------------------===//
// Changes on trial
//===----------------------------------------------------------------------===//

/// Takes out \p MI and what computes for it alone.
SmallVector<ChainShortener::Removed, 4>
ChainShortener::remove(MachineInstr &MI) {
  SmallVector<Removed, 4> Result;
  SmallVector<MachineInstr *, 4> Worklist = {&MI};
  while (!Worklist.empty()) {
    MachineInstr *Next = Worklist.pop_back_val();
    Result.push_back({Next, std::next(Next->getIterator())});
    Block.remove(Next);
    for (const MachineOperand &Use : Next->uses()) {
      MachineInstr *Def = Use.isReg() ? getDef(Use.getReg()) : nullptr;
      if (Def && Def->getParent() == &Block && onlyComputes(*Def) &&
          MRI.use_nodbg_empty(Use.getReg()) && !is_contained(Worklist, Def))
        Worklist.push_back(Def);
    }
  }
  return Result;
}

void ChainShortener::erase(ArrayRef<Removed> Instructions) {
  for (const Removed &R : Instructions) {
    MRI.markUsesInDebugValueAsUndef(R.first->getOperand(0).getReg());
    MF.deleteMachineInstr(R.first);
  }
}

/// Keeps whichever of the two lets the block take fewer cycles.
bool ChainShortener::replace(MachineInstr &MI, MachineInstr &New) {
  const Register Result = MI.getOperand(0).getReg(),
                 Other = New.getOperand(0).getReg();
  MI.getOperand(0).setReg(Other);
  New.getOperand(0).setReg(Result);
  const auto Old = remove(MI);
  const unsigned NewCycles = estimateBusyCycles(Block);
  if (NewCycles < Cycles) {
    Cycles = NewCycles;
    erase(Old);
    return true;
  }
  for (const Removed &R : reverse(Old))
    Block.insert(R.second, R.first);
  New.getOperand(0).setReg(Other);
  MI.getOperand(0).setReg(Result);
  erase(remove(New));
  return false;
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

MachineInstr *ChainShortener::getDef(Register Reg) const {
  return Reg.isVirtual() ? MRI.getVRegDef(Reg) : nullptr;
}

/// What computes the source \p Src of \p MI in the same block, if it does no
/// more than its opcode says, and could do so later.
MachineInstr *ChainShortener::getProducer(const MachineInstr &MI,
                                          unsigned Src) const {
  const MachineOperand &MO = MI.getOperand(1 + Src);
  MachineInstr *Def = MO.isReg() ? getDef(MO.getReg()) : nullptr;
  // An indexed array may have changed by then.
  const auto IsInArray = [&](const MachineOperand &Source) {
    return Source.isReg() && Source.getReg().isVirtual() &&
           KGPURI::getKind(MRI, Source.getReg()) == KGPURI::RegAgg;
  };
  return Def && Def->getParent() == &Block && onlyComputes(*Def) &&
                 isPlain(*Def) && none_of(Def->uses(), IsInArray)
             ? Def
             : nullptr;
}

MachineInstrBuilder ChainShortener::build(MachineInstr &MI,
                                          unsigned Opcode) const {
  return BuildMI(Block, MI, MI.getDebugLoc(), TII.get(Opcode),
                 MRI.createVirtualRegister(&FullRCRegClass));
}

/// A source for another instruction.
MachineOperand ChainShortener::copy(const MachineOperand &Source) const {
  if (!Source.isReg())
    return Source;
  if (Source.getReg().isVirtual())
    MRI.clearKillFlags(Source.getReg());
  return MachineOperand::CreateReg(Source.getReg(), /*isDef=*/false);
}

/// Whether a product of 24 bits can have \p MO as a factor. The ids of a
/// work-group's items are small.
bool ChainShortener::isShort(const MachineOperand &MO) const {
  const MachineInstr *Def = MO.isReg() ? getDef(MO.getReg()) : nullptr;
  if (!Def)
    return false;
  if (KGPUInstrInfo::isFakeMove(*Def))
    return any_of(Def->operands(), [](const MachineOperand &Value) {
      return Value.isGlobal() && Value.getGlobal()->getName() == "_CL_local_id";
    });
  if (!InstrKind(*Def).is(ANDri, ISHRri) || !isPlain(*Def) ||
      !Def->getOperand(2).isImm())
    return false;
  constexpr unsigned Bits = 23; // beside the sign
  const int64_t Number = Def->getOperand(2).getImm();
  return Def->getOpcode() == ANDri ? isUInt<Bits>(Number)
                                   : Number > 32 - Bits && Number < 32;
}

/// Whether both are the same register or number, which may be in a register.
bool ChainShortener::isSame(const MachineOperand &A,
                            const MachineOperand &B) const {
  const auto GetNumber = [&](const MachineOperand &MO) {
    const MachineInstr *Def = MO.isReg() ? getDef(MO.getReg()) : nullptr;
    return Def && Def->getOpcode() == IMOVri ? Def->getOperand(1) : MO;
  };
  return GetNumber(A).isIdenticalTo(GetNumber(B));
}

bool ChainShortener::haveSameFactors(const MachineInstr &A,
                                     const MachineInstr &B) const {
  const auto Match = [&](unsigned First, unsigned Second) {
    return isSame(A.getOperand(1), B.getOperand(First)) &&
           isSame(A.getOperand(2), B.getOperand(Second));
  };
  return Match(1, 2) || Match(2, 1);
}

/// Whether \p Reg is nothing but an address in a memory with few bits.
bool ChainShortener::isPrivateAddress(Register Reg) const {
  return all_of(MRI.use_nodbg_operands(Reg), [](const MachineOperand &Use) {
    const MachineInstr &User = *Use.getParent();
    return KGPUInstrInfo::isLDST(User) &&
           (KGPUInstrInfo::getMemType(User) == MEM_LOCAL ||
            KGPUInstrInfo::getMemType(User) == MEM_PRIVATE) &&
           User.getOperandNo(&Use) == User.getNumExplicitDefs();
  });
}

//===----------------------------------------------------------------------===//
// Other ways
//===----------------------------------------------------------------------===//

/// The factor for a shift that a source has room for, or none.
static Optional<int64_t> getFactor(const MachineInstr &MI) {
  constexpr unsigned LongestShift = 6;
  return MI.getOpcode() == ISHLri && MI.getOperand(2).isImm() &&
                 MI.getOperand(2).getImm() <= LongestShift
             ? Optional<int64_t>(1 << MI.getOperand(2).getImm())
             : None;
}

static bool isSum(const MachineInstr &MI) {
  return InstrKind(MI).is(IADDrr, UADDrr) && isPlain(MI);
}

/// (x + y) << c is x * 2^c + (y << c).
MachineInstr *ChainShortener::scaleTerms(MachineInstr &MI, unsigned Src) {
  const Optional<int64_t> Factor = isPlain(MI) ? getFactor(MI) : None;
  const MachineInstr *Sum = Factor ? getProducer(MI, 0) : nullptr;
  if (!Sum || !isSum(*Sum) || !isShort(Sum->getOperand(1 + Src)))
    return nullptr;
  const MachineInstr *Scaled = build(MI, ISHLri)
                                   .add(copy(Sum->getOperand(2 - Src)))
                                   .add(MI.getOperand(2))
                                   .addImm(Mod::Default);
  return build(MI, IMAD24irr)
      .addImm(*Factor)
      .add(copy(Sum->getOperand(1 + Src)))
      .addReg(Scaled->getOperand(0).getReg())
      .addImm(Mod::Default);
}

/// (x << c) + y is x * 2^c + y. An index into a small memory may have any
/// number of bits: those that the product ignores make no difference to an
/// address that exists.
MachineInstr *ChainShortener::addToMultiple(MachineInstr &MI, unsigned Src) {
  const MachineInstr *Shift = isSum(MI) ? getProducer(MI, Src) : nullptr;
  const Optional<int64_t> Factor = Shift ? getFactor(*Shift) : None;
  if (!Factor || isConstant(Shift->getOperand(1)))
    return nullptr;
  const bool IsIndex =
      Src == 1 &&
      Mod::AddressArithmetic.get(KGPUInstrInfo::getModifierVal(MI)) &&
      isPrivateAddress(MI.getOperand(0).getReg());
  if (!IsIndex && !isShort(Shift->getOperand(1)))
    return nullptr;
  return build(MI, IMAD24irr)
      .addImm(*Factor)
      .add(copy(Shift->getOperand(1)))
      .add(copy(MI.getOperand(2 - Src)))
      .addImm(Mod::Default);
}

/// A product with a number of 16 bits takes two instructions, of which the
/// first can add.
MachineInstr *ChainShortener::addToProduct(MachineInstr &MI, unsigned Src) {
  const MachineInstr *Last = isSum(MI) ? getProducer(MI, Src) : nullptr;
  if (!Last ||
      !InstrKind(*Last).is(IMADSH16rrr, UMADSH16rrr, IMADSH16irr, UMADSH16irr))
    return nullptr;
  const MachineInstr *First = getProducer(*Last, 2);
  if (!First || !InstrKind(*First).is(UMULLri, UMULLrr) ||
      !haveSameFactors(*First, *Last))
    return nullptr;
  const MachineOperand &Factor = Last->getOperand(1),
                       &Other = Last->getOperand(2);
  const bool IsNumber = Factor.isImm();
  const MachineInstr *Sum = build(MI, IsNumber ? UMAD16irr : UMAD16rrr)
                                .add(copy(Factor))
                                .add(copy(Other))
                                .add(copy(MI.getOperand(2 - Src)))
                                .addImm(Mod::Default);
  return build(MI, Last->getOpcode())
      .add(copy(Factor))
      .add(copy(Other))
      .addReg(Sum->getOperand(0).getReg())
      .addImm(Mod::Default);
}

/// x + y is 1.0 * x + y.
MachineInstr *ChainShortener::addFloatLate(MachineInstr &MI, unsigned Src) {
  constexpr uint64_t Signs = Mod::Neg0 | Mod::Neg1;
  if (MI.getOpcode() != FADDrr ||
      (KGPUInstrInfo::getModifierVal(MI) & ~Signs) != Mod::Default ||
      isConstant(MI.getOperand(2 - Src)) || !getProducer(MI, Src))
    return nullptr;
  uint64_t Word = Mod::Default;
  Mod::SrcMod[1].set(Word, KGPUInstrInfo::getSrcModVal(MI, !Src));
  Mod::SrcMod[2].set(Word, KGPUInstrInfo::getSrcModVal(MI, Src));
  return build(MI, FMAD32irr)
      .addFPImm(ConstantFP::get(MF.getFunction().getContext(), APFloat(1.0f)))
      .add(copy(MI.getOperand(2 - Src)))
      .add(copy(MI.getOperand(1 + Src)))
      .addImm(Word);
}

bool ChainShortener::run() {
  static constexpr MachineInstr *(ChainShortener::*Ways[])(MachineInstr &,
                                                           unsigned) = {
      &ChainShortener::scaleTerms, &ChainShortener::addToMultiple,
      &ChainShortener::addToProduct, &ChainShortener::addFloatLate};
  unsigned NumTried = 0, NumChanged = 0;
  const auto Improve = [&](MachineInstr &MI) {
    for (unsigned Src : {0, 1})
      for (auto Way : Ways) {
        if (!Cycles)
          Cycles = estimateBusyCycles(Block);
        MachineInstr *New = (this->*Way)(MI, Src);
        if (New && ++NumTried && replace(MI, *New))
          return true;
      }
    return false;
  };
  for (MachineInstr &MI : make_early_inc_range(Block)) {
    if (NumTried >= MostTried)
      break;
    if (onlyComputes(MI) &&
        MRI.getRegClass(MI.getOperand(0).getReg()) == &FullRCRegClass)
      NumChanged += Improve(MI);
  }
  return NumChanged;
}

bool KGPU::shortenChains(MachineFunction &MF) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  if (TM.getOptLevel() == CodeGenOpt::None ||
      !getTargetFeatureFlag(KF_ALU3_SIGNED_IMMEDIATE))
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    if (!TM.Preambles.isInPreamble(Block))
      Changed |= ChainShortener(Block).run();
  return Changed;
}
