//===- GreedyFallback.cpp - Functions that the global allocator ends ------===//
//
// Spilling can run into two dead ends. Pieces of spilled registers, which
// cannot be spilled again, may lie so that a vector finds no gap. And half
// registers may run out while full ones are left, which are faster than memory.
// The global allocator knows the way out of both. It takes the code as it is
// then, with what went to memory before.
//
// It also knows that both sides of a branch may run, one after the other, with
// the same uniform registers.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/FixedRegisters.h"
#include "CodeGen/RegAlloc/Global/GlobalAllocator.h"
#include "CodeGen/RegAlloc/Greedy/GreedyAllocator.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/CodeGen/LiveIntervals.h"
#include "llvm/CodeGen/MachineBlockFrequencyInfo.h"
#include "llvm/CodeGen/VirtRegMap.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool> EnableSpillHalfToFull(
    "kgpu-enable-spill-half-to-full", cl::init(true), cl::Hidden,
    cl::desc("Enable spilling Half register to full register"));

bool KGPURAGreedy::wouldSpillHalf(Register Reg) const {
  const TargetRegisterClass *RC = MRI->getRegClass(Reg);
  return EnableSpillHalfToFull &&
         (RC == &KGPU::HalfRCRegClass || RC == &KGPU::ByteRCRegClass);
}

/// Where \p LI is dead although the code behind reads a value from before: one
/// side of a branch does, and the other one stands in front of it.
static void findGaps(const LiveInterval &LI, LiveIntervals &LIS,
                     LiveInterval &Gaps) {
  VNInfo *Value = nullptr;
  for (unsigned I = 1; I < LI.size(); ++I) {
    const SlotIndex End = LI.segments[I - 1].end, Start = LI.segments[I].start;
    if (End == Start || !Start.isBlock())
      continue;
    if (!Value)
      Value = Gaps.getNextValue(End, LIS.getVNInfoAllocator());
    Gaps.addSegment({End, Start, Value});
  }
}

bool KGPURAGreedy::changesOtherSides() {
  for (unsigned I = 0, E = MRI->getNumVirtRegs(); I != E; ++I) {
    const Register Reg = Register::index2VirtReg(I);
    if (!VRM->hasPhys(Reg) || !KGPUInstrInfo::isUniformReg(*MRI, Reg))
      continue;
    LiveInterval Gaps(Reg, 0);
    findGaps(LIS->getInterval(Reg), *LIS, Gaps);
    // It knows intervals by their address, which all of these share.
    Matrix->invalidateVirtRegs();
    if (!Gaps.empty() && checkKGPUPhysRegInterference(Gaps, VRM->getPhys(Reg)))
      return true;
  }
  return false;
}

void KGPURAGreedy::giveUp() {
  IsGivenUp = true;
  Queue = {};
}

/// Says in hints, as selection does, which registers need neighbours: that of
/// pieces stands in this allocator's own records.
void KGPURAGreedy::noteVectors() {
  for (const auto &Vector : VecInfoList) {
    const auto &Members = Vector->Members;
    const auto IsCurrent = [&](Register R) {
      return R && IntvInfoMap.lookup(R) == Vector.get();
    };
    const auto Lead = find_if(Members, IsCurrent);
    if (Lead == Members.end() || Vector->State == VectorIntvInfo::Drop ||
        Vector->State == VectorIntvInfo::Dissolved ||
        KGPURI::isMustVec(KGPURI::getKind(*MRI, *Lead)))
      continue;
    const TargetRegisterClass *RC = MRI->getRegClass(*Lead);
    for (unsigned I = 0; I < Members.size(); ++I) {
      const Register New = MRI->createVirtualRegister(RC);
      KGPURI::VectorHint Hint;
      Hint.Position = I;
      Hint.NumFollowing = Members.size() - I - 1;
      Hint.LowestComponent = Vector->OrderStart;
      Hint.Alignment = Log2_32(Vector->Alignment);
      MRI->setRegAllocationHint(New, KGPURI::RegMustVec, Hint.getWord());
      if (IsCurrent(Members[I]))
        MRI->replaceRegWith(Members[I], New);
    }
  }
}

namespace {
/// Debug information finds its places by the numbers of instructions: those
/// that go must not leave theirs behind.
struct Forgetting : MachineFunction::Delegate {
  explicit Forgetting(LiveIntervals &LIS) : LIS(LIS) {}
  void MF_HandleInsertion(MachineInstr &) override {}
  void MF_HandleRemoval(MachineInstr &MI) override {
    LIS.RemoveMachineInstrFromMaps(MI);
  }
  LiveIntervals &LIS;
};
} // namespace

/// Gives numbers to instructions that are new or stand elsewhere.
static void renumber(MachineFunction &MF, SlotIndexes &Numbers) {
  for (MachineBasicBlock &MBB : MF) {
    SlotIndex Last = Numbers.getMBBStartIdx(&MBB);
    for (MachineInstr &MI : MBB) {
      if (MI.isDebugInstr())
        continue;
      if (Numbers.hasIndex(MI) && Numbers.getInstructionIndex(MI) <= Last)
        Numbers.removeMachineInstrFromMaps(MI);
      if (!Numbers.hasIndex(MI))
        Numbers.insertMachineInstrInMaps(MI);
      Last = Numbers.getInstructionIndex(MI);
    }
  }
}

void KGPURAGreedy::handOver() {
  // While there still are intervals to keep right.
  KGPU::defineInputsFirst(*MF, LIS);
  noteVectors();
  releaseMemory();
  VRM->clearAllVirt();
  Forgetting Removed(*LIS);
  MF->setDelegate(&Removed);
  KGPUGlobalRegAlloc().allocate(*MF, getAnalysis<MachineBlockFrequencyInfo>());
  MF->resetDelegate(&Removed);
  renumber(*MF, *LIS->getSlotIndexes());
  for (unsigned Unit = 0, E = TM->getRegisterInfo()->getNumRegUnits();
       Unit != E; ++Unit)
    LIS->removeRegUnit(Unit);
}
