//===- GreedyFallback.cpp - Fall back to the global allocator -------------===//
//
// Makes the global allocator finish a function that the greedy one can't
// allocate well. That continues with the code as it is then, including spill
// code, but assigns all registers anew. It finds a better solution, or the only
// one, mainly in these cases:
// - A register or register tuple that can't be spilled finds no free registers,
//   for example because of the pieces of spilled registers, which can't be
//   spilled again. The global allocator reassigns these pieces.
// - Half registers run out. The global allocator spills them to free full
//   registers, which are faster than memory.
// - A uniform register is reassigned on one side of a branch, although the
//   other side still needs its value: the wave may execute both sides. The
//   global allocator keeps uniform registers live on both sides.
// - A tuple whose members are written by a variable index finds no consecutive
//   free registers. The global allocator inserts less spill code for it.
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

/// Adds the ranges to \p Gaps in which \p LI is dead, although a later block
/// needs its value: one side of a branch, which is before the other side in
/// program order.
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

bool KGPURAGreedy::hasUniformConflict() {
  for (unsigned I = 0, E = MRI->getNumVirtRegs(); I != E; ++I) {
    const Register Reg = Register::index2VirtReg(I);
    if (!VRM->hasPhys(Reg) || !KGPUInstrInfo::isUniformReg(*MRI, Reg))
      continue;
    LiveInterval Gaps(Reg, 0);
    findGaps(LIS->getInterval(Reg), *LIS, Gaps);
    // The matrix caches the last interval by its register, and \c Gaps has the
    // same.
    Matrix->invalidateVirtRegs();
    if (!Gaps.empty() && checkKGPUPhysRegInterference(Gaps, VRM->getPhys(Reg)))
      return true;
  }
  return false;
}

void KGPURAGreedy::fallBack() {
  FallsBack = true;
  Queue = {};
}

/// Adds hints for the tuples that splitting and spilling have made, as
/// instruction selection does for its own. Until now, only VecInfoList
/// describes them.
void KGPURAGreedy::addVectorHints() {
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
/// Removes erased instructions from the slot indexes, which LiveDebugVariables
/// uses afterwards.
struct IndexRemover : MachineFunction::Delegate {
  explicit IndexRemover(LiveIntervals &LIS) : LIS(LIS) {}
  void MF_HandleInsertion(MachineInstr &) override {}
  void MF_HandleRemoval(MachineInstr &MI) override {
    LIS.RemoveMachineInstrFromMaps(MI);
  }
  LiveIntervals &LIS;
};
} // namespace

/// Updates the indexes of instructions that are new or have moved.
static void renumber(MachineFunction &MF, SlotIndexes &Indexes) {
  for (MachineBasicBlock &MBB : MF) {
    SlotIndex Last = Indexes.getMBBStartIdx(&MBB);
    for (MachineInstr &MI : MBB) {
      if (MI.isDebugInstr())
        continue;
      if (Indexes.hasIndex(MI) && Indexes.getInstructionIndex(MI) <= Last)
        Indexes.removeMachineInstrFromMaps(MI);
      if (!Indexes.hasIndex(MI))
        Indexes.insertMachineInstrInMaps(MI);
      Last = Indexes.getInstructionIndex(MI);
    }
  }
}

void KGPURAGreedy::runGlobalAllocator() {
  // Updates intervals, so it has to run before they are released.
  KGPU::moveInputsFirst(*MF, LIS);
  addVectorHints();
  releaseMemory();
  VRM->clearAllVirt();
  IndexRemover Remover(*LIS);
  MF->setDelegate(&Remover);
  KGPUGlobalRegAlloc().allocate(*MF, getAnalysis<MachineBlockFrequencyInfo>());
  MF->resetDelegate(&Remover);
  renumber(*MF, *LIS->getSlotIndexes());
  for (unsigned Unit = 0, E = TM->getRegisterInfo()->getNumRegUnits();
       Unit != E; ++Unit)
    LIS->removeRegUnit(Unit);
}
