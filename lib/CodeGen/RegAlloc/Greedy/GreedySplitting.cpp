//===- GreedySplitting.cpp - Live range splitting -------------------------===//
//
// Splits live intervals for the greedy allocator. If no register is free for a
// whole interval, there may be one for a part of it with many uses: a loop, or
// a sequence of instructions in a block. This part becomes a separate interval,
// with copies from and to the rest as needed. When the rest is spilled, this
// part accesses memory only in the copies:
//
//   loop:                        %2 = reload %1
//     %3 = reload %1       =>    loop:
//     use %3                       use %2
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Greedy/GreedyAllocator.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/CalcSpillWeights.h"
#include "llvm/CodeGen/LiveIntervals.h"
#include "llvm/CodeGen/MachineBlockFrequencyInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/VirtRegMap.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace {
enum SpillMode { AtExits, ForSize, ForSpeed };
} // namespace

static cl::opt<SpillMode> SplitSpillMode(
    "kgpu-split-spill-mode", cl::init(AtExits), cl::Hidden,
    cl::desc("Spill mode for splitting live ranges"),
    cl::values(clEnumValN(AtExits, "default", "Default"),
               clEnumValN(ForSize, "size", "Optimize for size"),
               clEnumValN(ForSpeed, "speed", "Optimize for speed")));

/// A part of an interval that may become a separate one.
struct KGPURAGreedy::SplitPart {
  struct Position {
    MachineBasicBlock *MBB;
    MachineBasicBlock::iterator Before;
  };

  SmallSetVector<MachineInstr *, 16> Instrs;
  /// Insertion points of copies to the new interval, and back to the old one.
  SmallVector<Position, 4> Entries, Exits;
  /// The slots in which the new interval is live.
  LiveInterval Range;
  /// How many memory accesses the part saves, weighted by block frequency.
  double Gain = 0;

  explicit SplitPart(Register Reg) : Range(Reg, 0) {}

  void addRange(const LiveInterval &LI, SlotIndex Start, SlotIndex End,
                VNInfo::Allocator &Values) {
    VNInfo *Value = Range.getNumValNums() ? Range.getValNumInfo(0)
                                          : Range.getNextValue(Start, Values);
    for (auto S = LI.find(Start); S != LI.end() && S->start < End; ++S)
      Range.addSegment(
          {std::max(S->start, Start), std::min(S->end, End), Value});
  }
};

//===----------------------------------------------------------------------===//
// Loops
//===----------------------------------------------------------------------===//

const KGPURAGreedy::LoopExtent &
KGPURAGreedy::getExtent(const MachineLoop &Loop) {
  std::unique_ptr<LoopExtent> &Extent = LoopExtents[&Loop];
  if (Extent)
    return *Extent;
  Extent = std::make_unique<LoopExtent>();
  Loop.getUniqueExitBlocks(Extent->Exits);
  SmallVector<const MachineBasicBlock *, 32> Blocks(Loop.blocks());
  sort(Blocks, [&](const MachineBasicBlock *A, const MachineBasicBlock *B) {
    return LIS->getMBBStartIdx(A) < LIS->getMBBStartIdx(B);
  });
  for (const MachineBasicBlock *MBB : Blocks) {
    if (Extent->BlockRanges.empty() ||
        Extent->BlockRanges.back().second->getNextNode() != MBB)
      Extent->BlockRanges.push_back({MBB, MBB});
    Extent->BlockRanges.back().second = MBB;
  }
  return *Extent;
}

bool KGPURAGreedy::findLoopPart(const LiveInterval &LI, const MachineLoop &Loop,
                                SplitPart &Part) {
  const Register Reg = LI.reg();
  const auto AddUntil = [&](SlotIndex Start, SlotIndex End) {
    Part.addRange(LI, Start, End, LIS->getVNInfoAllocator());
  };
  const auto GetCost = [&](ArrayRef<SplitPart::Position> Copies) {
    double Cost = 0;
    for (const SplitPart::Position &Copy : Copies)
      Cost += SplitSpillMode == ForSize ? 1 : getFrequency(*Copy.MBB);
    return Cost;
  };
  const auto GetIndex = [&](const SplitPart::Position &P) {
    return P.Before == P.MBB->end()
               ? LIS->getMBBEndIdx(P.MBB)
               : LIS->getInstructionIndex(*P.Before).getBaseIndex();
  };

  SmallVector<SplitPart::Position, 4> AfterDefs;
  const MachineInstr *RematDef = findRematerializable(Reg);
  // Splitting would delete the definition, which the loop's uses still need.
  if (RematDef && Loop.contains(RematDef))
    return false;
  for (MachineInstr &MI : MRI->reg_nodbg_instructions(Reg)) {
    if (!Loop.contains(&MI))
      continue;
    const auto [Reads, Writes] = MI.readsWritesVirtualRegister(Reg);
    if (!Part.Instrs.insert(&MI))
      continue;
    Part.Gain += (Reads + Writes) * getFrequency(*MI.getParent());
    if (Writes)
      AfterDefs.push_back({MI.getParent(), std::next(MI.getIterator())});
  }
  const LoopExtent &Extent = getExtent(Loop);
  for (const auto &[First, Last] : Extent.BlockRanges)
    AddUntil(LIS->getMBBStartIdx(First), LIS->getMBBEndIdx(Last));

  if (LIS->isLiveInToMBB(LI, Loop.getHeader()))
    for (MachineBasicBlock *Pred : Loop.getHeader()->predecessors())
      if (!Loop.contains(Pred)) {
        Part.Entries.push_back({Pred, Pred->getFirstTerminator()});
        Part.Gain -= getFrequency(*Pred);
        AddUntil(GetIndex(Part.Entries.back()), LIS->getMBBEndIdx(Pred));
      }
  if (AfterDefs.empty())
    return Part.Gain > 0;

  SmallVector<MachineBasicBlock *, 4> ExitBlocks;
  copy_if(Extent.Exits, std::back_inserter(ExitBlocks),
          [&](const MachineBasicBlock *MBB) {
            return LIS->isLiveInToMBB(LI, MBB);
          });
  for (MachineBasicBlock *MBB : ExitBlocks)
    Part.Exits.push_back({MBB, MBB->SkipPHIsLabelsAndDebug(MBB->begin())});
  // Values can only be copied back at the start of an exit block if all its
  // predecessors are in the loop.
  const bool IsPossible = all_of(ExitBlocks, [&](const MachineBasicBlock *MBB) {
    return all_of(MBB->predecessors(), [&](const MachineBasicBlock *Pred) {
      return Loop.contains(Pred);
    });
  });
  if (SplitSpillMode != AtExits &&
      (!IsPossible || GetCost(AfterDefs) < GetCost(Part.Exits)))
    Part.Exits = AfterDefs;
  else if (!IsPossible)
    return false;
  for (const SplitPart::Position &Exit : Part.Exits) {
    Part.Gain -= getFrequency(*Exit.MBB);
    if (!Loop.contains(Exit.MBB))
      AddUntil(LIS->getMBBStartIdx(Exit.MBB), GetIndex(Exit));
  }
  return Part.Gain > 0;
}

/// Returns the loops that access \p Reg, outer ones first.
static SmallVector<const MachineLoop *, 8>
findLoops(Register Reg, const MachineRegisterInfo &MRI,
          const MachineLoopInfo &Loops) {
  SmallSetVector<const MachineLoop *, 8> Found;
  for (const MachineInstr &MI : MRI.reg_nodbg_instructions(Reg))
    for (const MachineLoop *L = Loops.getLoopFor(MI.getParent()); L;
         L = L->getParentLoop())
      Found.insert(L);
  SmallVector<const MachineLoop *, 8> Sorted(Found.begin(), Found.end());
  stable_sort(Sorted, [](const MachineLoop *A, const MachineLoop *B) {
    return A->getLoopDepth() < B->getLoopDepth();
  });
  return Sorted;
}

bool KGPURAGreedy::splitAroundLoop(Register Reg,
                                   SmallVectorImpl<Register> &Rest) {
  const AllocationTimer Timer("Global Splitting");
  const LiveInterval &LI = LIS->getInterval(Reg);
  for (const MachineLoop *Loop :
       findLoops(Reg, *MRI, getAnalysis<MachineLoopInfo>())) {
    SplitPart Part(Reg);
    if (!findLoopPart(LI, *Loop, Part))
      continue;
    if (trySplit(Part, Rest, /*MayEvict=*/true))
      return true;
  }
  return false;
}

//===----------------------------------------------------------------------===//
// Parts of a block
//===----------------------------------------------------------------------===//

bool KGPURAGreedy::findBlockPart(const LiveInterval &LI,
                                 ArrayRef<MachineInstr *> Instrs,
                                 SplitPart &Part) const {
  const Register Reg = LI.reg();
  MachineBasicBlock *MBB = Instrs.front()->getParent();
  const SlotIndex End = LIS->getInstructionIndex(*Instrs.back()).getDeadSlot();
  const double Frequency = getFrequency(*MBB);
  MachineInstr *LastDef = nullptr;
  Part.Instrs.insert(Instrs.begin(), Instrs.end());
  for (MachineInstr *MI : Instrs) {
    const auto [Reads, Writes] = MI->readsWritesVirtualRegister(Reg);
    Part.Gain += (Reads + Writes) * Frequency;
    if (Writes)
      LastDef = MI;
  }
  if (Instrs.front()->readsVirtualRegister(Reg)) {
    Part.Entries.push_back({MBB, Instrs.front()});
    Part.Gain -= Frequency;
  }
  if (LastDef && LI.liveAt(End)) {
    Part.Exits.push_back({MBB, std::next(LastDef->getIterator())});
    Part.Gain -= Frequency;
  }
  Part.addRange(LI, LIS->getInstructionIndex(*Instrs.front()).getBaseIndex(),
                End, LIS->getVNInfoAllocator());
  return Part.Gain > 0;
}

SlotIndex KGPURAGreedy::findReach(const LiveInterval &LI, SlotIndex Start,
                                  SlotIndex End) const {
  const TargetRegisterClass &RC = *MRI->getRegClass(LI.reg());
  SplitPart Part(LI.reg());
  Part.addRange(LI, Start, End, LIS->getVNInfoAllocator());
  if (Part.Range.empty())
    return End;
  SlotIndex Reach = Start;
  for (MCPhysReg Phys : RC) {
    // Registers are in ascending order, so all following ones exceed the
    // budget, too.
    if (!Registers.Limits.isWithinBudget(Phys, RC))
      break;
    if (Registers.isBlocked(Phys))
      continue;
    SlotIndex Until = Matrix->findInterference(Part.Range, Phys);
    for (KGPURegisterInfo::RegAlias Alias :
         KGPURegisterInfo::getRegAliasSet(*TM, Phys))
      if (Until > Reach)
        Until =
            std::min(Until, Matrix->findInterference(Part.Range, Alias.Reg));
    if (Until == Part.Range.endIndex())
      return End;
    Reach = std::max(Reach, Until);
  }
  return Reach;
}

/// Sorts the instructions of a block in program order.
static void sortInProgramOrder(MutableArrayRef<MachineInstr *> Instrs,
                               const LiveIntervals &LIS) {
  SmallVector<std::pair<SlotIndex, MachineInstr *>, 32> Indexes;
  for (MachineInstr *MI : Instrs)
    Indexes.push_back({LIS.getInstructionIndex(*MI), MI});
  sort(Indexes, less_first());
  copy(make_second_range(Indexes), Instrs.begin());
}

bool KGPURAGreedy::splitAmong(ArrayRef<MachineInstr *> Users,
                              const LiveInterval &LI,
                              SmallVectorImpl<Register> &Rest, FullGaps &Full) {
  const auto GetEnd = [&](const MachineInstr *MI) {
    return LIS->getInstructionIndex(*MI).getDeadSlot();
  };
  for (; Users.size() > 1; Users = Users.drop_front()) {
    // Up to the register slot of the next user, where the part ends if that is
    // its last one.
    const SlotIndex Start = LIS->getInstructionIndex(*Users[0]).getBaseIndex(),
                    Next = LIS->getInstructionIndex(*Users[1]).getRegSlot();
    if (Full.count({Start, Next}))
      continue;
    const SlotIndex Reach = findReach(LI, Start, GetEnd(Users.back()));
    if (Reach < Next) {
      Full.insert({Start, Next});
      continue;
    }
    // Halve the number of users until a register is free for all of them.
    for (ArrayRef<MachineInstr *> Sequence = Users; Sequence.size() > 1;
         Sequence = Sequence.take_front(Sequence.size() / 2)) {
      if (Reach < GetEnd(Sequence.back()))
        continue;
      SplitPart Part(LI.reg());
      if (!findBlockPart(LI, Sequence, Part))
        continue;
      // Evicting another interval would only cause reloads of that one.
      if (trySplit(Part, Rest, /*MayEvict=*/false))
        return true;
    }
  }
  return false;
}

bool KGPURAGreedy::splitInBlock(Register Reg, SmallVectorImpl<Register> &Rest,
                                FullGaps &Full) {
  const AllocationTimer Timer("Local Splitting");
  SmallSetVector<MachineInstr *, 16> Users;
  const MachineInstr *RematDef = findRematerializable(Reg);
  for (MachineInstr &MI : MRI->reg_nodbg_instructions(Reg))
    if (!MI.isTerminator() && &MI != RematDef)
      Users.insert(&MI);
  MapVector<MachineBasicBlock *, SmallVector<MachineInstr *, 8>> Blocks;
  for (MachineInstr *MI : Users)
    Blocks[MI->getParent()].push_back(MI);
  return any_of(Blocks, [&](auto &Block) {
    SmallVectorImpl<MachineInstr *> &Instrs = Block.second;
    // Limits compile time: each user may start a part, and each split restarts
    // the search.
    constexpr unsigned MaxUsers = 500;
    if (Instrs.size() > MaxUsers)
      return false;
    sortInProgramOrder(Instrs, *LIS);
    return splitAmong(Instrs, LIS->getInterval(Reg), Rest, Full);
  });
}

//===----------------------------------------------------------------------===//
// Splitting
//===----------------------------------------------------------------------===//

double KGPURAGreedy::getFrequency(const MachineBasicBlock &MBB) const {
  const auto &Frequencies = getAnalysis<MachineBlockFrequencyInfo>();
  return double(Frequencies.getBlockFreq(&MBB).getFrequency()) /
         double(Frequencies.getEntryFreq());
}

MachineInstr *KGPURAGreedy::findRematerializable(Register Reg) const {
  MachineInstr *Def = MRI->getUniqueVRegDef(Reg);
  return Def && TM->getInstrInfo()->isTriviallyReMaterializable(*Def) ? Def
                                                                      : nullptr;
}

bool KGPURAGreedy::trySplit(SplitPart &Part, SmallVectorImpl<Register> &Rest,
                            bool MayEvict) {
  Matrix->invalidateVirtRegs();
  SmallVector<Register, 8> Evicted;
  MCRegister Phys = findFreeRegister(Part.Range);
  if (!Phys && MayEvict) {
    // Evict only intervals that have a lower weight, and no hint for their
    // register.
    constexpr EvictionCost NoHints = {1, 0};
    Part.Range.setWeight(normalizeSpillWeight(
        float(Part.Gain), Part.Range.getSize(), Part.Instrs.size()));
    Phys = tryEvict(Part.Range, Evicted, NoHints);
  }
  if (!Phys)
    return false;
  split(Part, Phys, Rest);
  enqueueNew(Evicted);
  return true;
}

/// Replaces the register in \p Part with a new one, which is assigned to
/// \p Phys. Adds the remaining pieces of the old one to \p Rest.
void KGPURAGreedy::split(const SplitPart &Part, MCRegister Phys,
                         SmallVectorImpl<Register> &Rest) {
  const Register Old = Part.Range.reg();
  const Register New = MRI->createVirtualRegister(MRI->getRegClass(Old));
  const unsigned Cascade = info(Old).Cascade;
  // Query this first: once the part's definitions are replaced, a single
  // remaining one would look rematerialisable.
  MachineInstr *RematDef = findRematerializable(Old);
  for (MachineInstr *MI : Part.Instrs)
    for (MachineOperand &MO : MI->operands())
      if (MO.isReg() && MO.getReg() == Old)
        MO.setReg(New);
  const KGPUInstrInfo &TII = *TM->getInstrInfo();
  const auto AddCopy = [&](const SplitPart::Position &P, Register Dst,
                           Register Src) {
    BuildMI(*P.MBB, P.Before, DebugLoc(), TII.get(TargetOpcode::COPY), Dst)
        .addReg(Src);
    LIS->InsertMachineInstrInMaps(*std::prev(P.Before));
  };
  for (const SplitPart::Position &P : Part.Entries) {
    if (!RematDef) {
      AddCopy(P, New, Old);
      continue;
    }
    TII.reMaterialize(*P.MBB, P.Before, New, /*SubIdx=*/0, *RematDef,
                      *MRI->getTargetRegisterInfo());
    LIS->InsertMachineInstrInMaps(*std::prev(P.Before));
  }
  for (const SplitPart::Position &P : Part.Exits)
    AddCopy(P, Old, New);

  MRI->clearKillFlags(Old);
  LIS->removeInterval(Old);
  for (LiveInterval *Piece : computeIntervals(New)) {
    info(Piece->reg()).Cascade = Cascade;
    info(Piece->reg()).IsSplit = true;
    assignKGPU(*Piece, Phys);
  }
  if (RematDef && MRI->use_nodbg_empty(Old)) {
    LIS->RemoveMachineInstrFromMaps(*RematDef);
    RematDef->eraseFromParent();
  }
  if (!MRI->reg_nodbg_empty(Old))
    for (LiveInterval *Piece : computeIntervals(Old))
      Rest.push_back(Piece->reg());
}

SmallVector<Register, 8> KGPURAGreedy::trySplit(Register Reg) {
  SmallVector<Register, 8> Waiting = {Reg}, Rest;
  if (info(Reg).IsSplit)
    return Waiting;
  FullGaps Full;
  while (!Waiting.empty()) {
    const Register Next = Waiting.pop_back_val();
    if (splitAroundLoop(Next, Waiting)) {
      Full.clear(); // Intervals may have been evicted.
      if (VerifyEnabled)
        MF->verify(this, "After splitting live range around region");
    } else if (!splitInBlock(Next, Waiting, Full)) {
      Rest.push_back(Next);
    } else if (VerifyEnabled) {
      MF->verify(this, "After splitting live range around basic blocks");
    }
  }
  return Rest;
}
