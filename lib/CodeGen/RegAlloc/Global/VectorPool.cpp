//===- VectorPool.cpp - Short-lived values in the vector registers --------===//
//
// Chips with banked registers keep 32 to 47 for a few instructions at a time:
//
//   uvgs 0, 0    the instructions that follow may use them
//   uvgs 1, 0    until here
//
// A function that needs a few registers more than leave room for another wave
// can keep what lives shortly there.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Global/GlobalAllocator.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;
using namespace llvm::KGPU;

static constexpr unsigned FirstVector = 128; ///< Register 32, component x.

static bool isFull(MCRegister Phys) { return Phys >= R0_0; }
static unsigned getIndex(MCRegister Phys) {
  return Phys - (isFull(Phys) ? R0_0 : HR0_0);
}

/// The full components that a function may keep when it uses \p Components; 0
/// when moving some would leave room for no other wave.
static unsigned getGoal(unsigned Components) {
  switch (Components) {
  case 36:
  case 44:
  case 52:
  case 68:
    return Components - 4;
  default:
    return 0;
  }
}

/// Lives in one piece, in one block, and not in a sample, which takes long.
bool KGPUGlobalRegAlloc::isSimple(const Interval &I) const {
  const unsigned Kind = KGPURI::getKind(*MRI, I.Reg);
  if (Kind == KGPURI::RegAgg || Kind == KGPURI::RegConst ||
      KGPURI::isMustVec(Kind) || I.Ranges.size() != 1 || I.begin() % 2)
    return false;
  const MachineInstr *Def = MRI->getUniqueVRegDef(I.Reg);
  return Def && I.end() < Blocks[Def->getParent()->getNumber()].End &&
         none_of(*Def->getParent(), [&](const MachineInstr &MI) {
           const Slot At = Slots.lookup(&MI);
           return KGPUInstrInfo::isTextureInstruction(MI) && I.begin() <= At &&
                  At <= I.end();
         });
}

bool KGPUGlobalRegAlloc::convertToVectorPool() {
  SmallVector<Interval *, 64> Values;
  unsigned Components = 0;
  for (Interval *I : Intervals)
    if (I && KGPUInstrInfo::isGeneralReg(*MRI, I->Reg)) {
      Values.push_back(I);
      const unsigned End = getIndex(I->Phys) + 1;
      Components = std::max(Components, isFull(I->Phys) ? End : End / 2);
    }
  const unsigned Goal = getGoal(alignTo(Components, 4));
  if (!Goal || !SpillPlaces.empty() || !Registers.Limits.SinglePool)
    return false;

  const auto Stays = [&](const Interval *I) {
    return getIndex(I->Phys) < (isFull(I->Phys) ? Goal : 2 * Goal);
  };
  erase_if(Values, Stays);
  constexpr unsigned MaxLength = 32;
  unsigned Length = 0;
  Interval Used;
  for (const Interval *I : Values) {
    Length += I->end() - I->begin();
    if (!isSimple(*I) || Length > MaxLength)
      return false;
    Used.mergeRanges(I->Ranges);
  }
  for (Interval *I : Values)
    I->Phys = I->Phys + FirstVector - (isFull(I->Phys) ? Goal : 2 * Goal);

  const auto Insert = [&](MachineInstr &MI, MachineBasicBlock::iterator At,
                          bool IsEnd) {
    BuildMI(*MI.getParent(), At, MI.getDebugLoc(), TII->get(UVGS))
        .addImm(IsEnd)
        .addImm(0)
        .addImm(0)
        .addImm(Mod::Default);
  };
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      const Slot At = Slots.lookup(&MI);
      if (MI.isDebugInstr() || !At)
        continue;
      for (SlotRange R : Used.Ranges) {
        if (R.Start == At)
          Insert(MI, MI.getIterator(), /*IsEnd=*/false);
        if (R.End / 2 * 2 == At)
          Insert(MI, std::next(MI.getIterator()), /*IsEnd=*/true);
      }
    }
  return true;
}
