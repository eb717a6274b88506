//===- RedundantMoves.cpp - Moves of values that are there already --------===//

#include "CodeGen/RegAlloc/Rewrite/RedundantMoves.h"
#include "CodeGen/Schedule/InstructionOrder.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Repeats, relative addresses and modifiers make more of an opcode than a
/// copy.
static bool isOnlyMove(const MachineInstr &MI) {
  return InstrKind(MI).is(FMOVri, HFMOVri, IMOVri, HIMOVri, FMOVrr, HFMOVrr,
                          IMOVrr, HIMOVrr) &&
         MI.getNumExplicitOperands() == 3 && MI.getOperand(2).isImm() &&
         MI.getOperand(2).getImm() == 1;
}

namespace {

/// A move after which neither side has changed.
struct Move {
  MCRegister To;
  const MachineOperand *Value;
  MCRegister From; ///< Null for a number.

  explicit Move(const MachineInstr &MI)
      : To(MI.getOperand(0).getReg().asMCReg()), Value(&MI.getOperand(1)),
        From(Value->isReg() ? Value->getReg().asMCReg() : MCRegister()) {}
  /// Whether it tells that \p Next changes nothing. What a wave shares has the
  /// value of one lane: for the others it is news.
  bool covers(const Move &Next) const {
    if (To == Next.To)
      return Value->isIdenticalTo(*Next.Value);
    return From && From == Next.To && To == Next.From &&
           (!KGPURegisterInfo::isUniformReg(To) ||
            KGPURegisterInfo::isUniformReg(From));
  }
  bool accesses(MCRegister Reg) const {
    return KGPURegisterInfo::areOverlappingRegs(To, Reg) ||
           (From && KGPURegisterInfo::areOverlappingRegs(From, Reg));
  }
};

class KnownMoves {
public:
  bool covers(const Move &Next) const {
    return Next.To == Next.From ||
           any_of(Moves, [&](const Move &Known) { return Known.covers(Next); });
  }
  void forget(const MachineInstr &MI);
  void add(const Move &New) { Moves.push_back(New); }

private:
  SmallVector<Move, 16> Moves;
};

} // namespace

/// Forgets the moves whose registers \p MI may write.
void KnownMoves::forget(const MachineInstr &MI) {
  if (Moves.empty())
    return;
  const auto Written = getWritten(MI);
  erase_if(Moves, [&](const Move &Known) {
    return !Written || any_of(*Written, [&](MCRegister Reg) {
      return Known.accesses(Reg);
    });
  });
}

/// Registers that no instruction of the function claims to be the last to write
/// or to read any more.
using LongLived = SmallDenseSet<unsigned, 16>;

/// The value of \p Reg lives on beyond the instructions that thought to be the
/// last to write or to read it.
static void keepAlive(MCRegister Reg, MachineRegisterInfo &MRI,
                      LongLived &Kept) {
  if (!Kept.insert(Reg).second)
    return;
  MRI.clearKillFlags(Reg);
  for (MachineOperand &Def : MRI.def_operands(Reg))
    Def.setIsDead(false);
}

static void removeFrom(MachineBasicBlock &Block, LongLived &Kept) {
  KnownMoves Known;
  for (MachineInstr &MI : make_early_inc_range(Block)) {
    if (!isOnlyMove(MI)) {
      Known.forget(MI);
      continue;
    }
    const Move Next(MI);
    if (Known.covers(Next)) {
      keepAlive(Next.To, Block.getParent()->getRegInfo(), Kept);
      MI.eraseFromParent();
      continue;
    }
    Known.forget(MI);
    Known.add(Next);
  }
}

void KGPU::removeRedundantMoves(MachineFunction &MF) {
  LongLived Kept;
  for (MachineBasicBlock &Block : MF)
    removeFrom(Block, Kept);
}
