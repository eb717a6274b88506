//===- RedundantMoves.cpp - Remove redundant moves ------------------------===//

#include "CodeGen/RegAlloc/Rewrite/RedundantMoves.h"
#include "CodeGen/Schedule/InstructionOrder.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Whether \p MI is a move without a repeat count, relative addressing or
/// source modifiers.
static bool isPlainMove(const MachineInstr &MI) {
  return InstrKind(MI).is(FMOVri, HFMOVri, IMOVri, HIMOVri, FMOVrr, HFMOVrr,
                          IMOVrr, HIMOVrr) &&
         MI.getNumExplicitOperands() == 3 && MI.getOperand(2).isImm() &&
         MI.getOperand(2).getImm() == 1;
}

namespace {

/// A move whose operands haven't changed since.
struct Move {
  MCRegister To;
  const MachineOperand *Value;
  MCRegister From; ///< Null for an immediate.

  explicit Move(const MachineInstr &MI)
      : To(MI.getOperand(0).getReg().asMCReg()), Value(&MI.getOperand(1)),
        From(Value->isReg() ? Value->getReg().asMCReg() : MCRegister()) {}
  /// Whether \p Next, a later move, has no effect. A uniform register holds the
  /// value of one lane, so that moving it back to a per-lane register changes
  /// other lanes.
  bool makesRedundant(const Move &Next) const {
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
  bool makesRedundant(const Move &Next) const {
    return Next.To == Next.From || any_of(Moves, [&](const Move &Known) {
             return Known.makesRedundant(Next);
           });
  }
  void invalidate(const MachineInstr &MI);
  void add(const Move &New) { Moves.push_back(New); }

private:
  SmallVector<Move, 16> Moves;
};

} // namespace

/// Removes moves with registers that \p MI may define.
void KnownMoves::invalidate(const MachineInstr &MI) {
  if (Moves.empty())
    return;
  const auto Defined = getWrittenRegisters(MI);
  erase_if(Moves, [&](const Move &Known) {
    return !Defined || any_of(*Defined, [&](MCRegister Reg) {
      return Known.accesses(Reg);
    });
  });
}

/// Registers without kill and dead flags.
using Registers = SmallDenseSet<unsigned, 16>;

/// Clears the flags of \p Reg: without the removed move, its live range is
/// longer.
static void clearFlags(MCRegister Reg, MachineRegisterInfo &MRI,
                       Registers &Cleared) {
  if (!Cleared.insert(Reg).second)
    return;
  MRI.clearKillFlags(Reg);
  for (MachineOperand &Def : MRI.def_operands(Reg))
    Def.setIsDead(false);
}

static void removeFrom(MachineBasicBlock &Block, Registers &Cleared) {
  KnownMoves Known;
  for (MachineInstr &MI : make_early_inc_range(Block)) {
    if (!isPlainMove(MI)) {
      Known.invalidate(MI);
      continue;
    }
    const Move Next(MI);
    if (Known.makesRedundant(Next)) {
      clearFlags(Next.To, Block.getParent()->getRegInfo(), Cleared);
      MI.eraseFromParent();
      continue;
    }
    Known.invalidate(MI);
    Known.add(Next);
  }
}

void KGPU::removeRedundantMoves(MachineFunction &MF) {
  Registers Cleared;
  for (MachineBasicBlock &Block : MF)
    removeFrom(Block, Cleared);
}
