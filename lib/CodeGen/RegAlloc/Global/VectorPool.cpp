//===- VectorPool.cpp - Move short live ranges to the vector pool ---------===//
//
// Some chips have banked registers, of which r32 to r47, the vector pool, can
// only be used between two markers:
//
//   uvgs.s.vgpr.0    the following instructions may use r32 to r47
//   uvgs.e           end
//
// If a function uses a few registers too many for another wave, this can move
// the live ranges in its highest registers to the vector pool, if these are few
// and short.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Global/GlobalAllocator.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "IR/ModuleFunctions.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;
using namespace llvm::KGPU;

static constexpr unsigned FirstVector = 128; ///< Register 32, component x.

static bool isFull(MCRegister Phys) { return Phys >= R0_0; }
static unsigned getIndex(MCRegister Phys) {
  return Phys - (isFull(Phys) ? R0_0 : HR0_0);
}

/// Returns how many full components the function may keep if it uses
/// \p Components, so that another wave fits; 0 if moving a few doesn't achieve
/// that.
static unsigned getMaxComponents(unsigned Components) {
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

/// Whether \p I can be moved: its live range is contiguous and in one block,
/// contains no sample, which has a high latency, and no hint restricts which
/// register it gets.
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

/// Whether \p MF can use the vector pool if it has no spill slots. All
/// functions of a program have the same pools, and others may need more than 32
/// ordinary registers. The stack pointer is in the first register above those
/// in use, and has uses outside of the markers.
static bool canUseVectorPool(const MachineFunction &MF) {
  return countDefinitions(*MF.getFunction().getParent()) == 1 &&
         !MF.getFrameInfo().getObjectIndexEnd();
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
  const unsigned MaxComponents = getMaxComponents(alignTo(Components, 4));
  if (!MaxComponents || !SpillSlots.empty() || !canUseVectorPool(*MF) ||
      !Registers.Limits.SinglePool)
    return false;

  const auto Stays = [&](const Interval *I) {
    return getIndex(I->Phys) <
           (isFull(I->Phys) ? MaxComponents : 2 * MaxComponents);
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
    I->Phys = I->Phys + FirstVector -
              (isFull(I->Phys) ? MaxComponents : 2 * MaxComponents);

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
