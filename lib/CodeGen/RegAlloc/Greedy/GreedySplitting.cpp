//===- GreedySplitting.cpp - Live range splitting: a register for a part --===//
//
// An interval that finds no register for its whole life may find one for the
// part that is used most: a loop, or a stretch of one block. That part becomes
// an interval of its own. When the rest is spilled, the copies at the part's
// borders become the only accesses of memory.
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
enum SpillMode { BehindParts, ForSize, ForSpeed };
} // namespace

static cl::opt<SpillMode> SplitSpillMode(
    "kgpu-split-spill-mode", cl::init(BehindParts), cl::Hidden,
    cl::desc("Spill mode for splitting live ranges"),
    cl::values(clEnumValN(BehindParts, "default", "Default"),
               clEnumValN(ForSize, "size", "Optimize for size"),
               clEnumValN(ForSpeed, "speed", "Optimize for speed")));

/// What would become an interval of its own.
struct KGPURAGreedy::SplitPart {
  struct Position {
    MachineBasicBlock *MBB;
    MachineBasicBlock::iterator Before;
  };

  SmallSetVector<MachineInstr *, 16> Instrs;
  /// Where the value goes into the part, and out of it again.
  SmallVector<Position, 4> Entries, Exits;
  /// Where the part needs its register.
  LiveInterval Range;
  /// Accesses of memory that it saves, each as often as its block runs.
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
    if (Extent->Rows.empty() ||
        Extent->Rows.back().second->getNextNode() != MBB)
      Extent->Rows.push_back({MBB, MBB});
    Extent->Rows.back().second = MBB;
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

  SmallVector<SplitPart::Position, 4> BehindWriters;
  const MachineInstr *Constant = findConstant(Reg);
  // The part's readers would lose their definition.
  if (Constant && Loop.contains(Constant))
    return false;
  for (MachineInstr &MI : MRI->reg_nodbg_instructions(Reg)) {
    if (!Loop.contains(&MI))
      continue;
    const auto [Reads, Writes] = MI.readsWritesVirtualRegister(Reg);
    if (!Part.Instrs.insert(&MI))
      continue;
    Part.Gain += (Reads + Writes) * getFrequency(*MI.getParent());
    if (Writes)
      BehindWriters.push_back({MI.getParent(), std::next(MI.getIterator())});
  }
  const LoopExtent &Extent = getExtent(Loop);
  for (const auto &[First, Last] : Extent.Rows)
    AddUntil(LIS->getMBBStartIdx(First), LIS->getMBBEndIdx(Last));

  if (LIS->isLiveInToMBB(LI, Loop.getHeader()))
    for (MachineBasicBlock *Pred : Loop.getHeader()->predecessors())
      if (!Loop.contains(Pred)) {
        Part.Entries.push_back({Pred, Pred->getFirstTerminator()});
        Part.Gain -= getFrequency(*Pred);
        AddUntil(GetIndex(Part.Entries.back()), LIS->getMBBEndIdx(Pred));
      }
  if (BehindWriters.empty())
    return Part.Gain > 0;

  SmallVector<MachineBasicBlock *, 4> Behind;
  copy_if(Extent.Exits, std::back_inserter(Behind),
          [&](const MachineBasicBlock *MBB) {
            return LIS->isLiveInToMBB(LI, MBB);
          });
  for (MachineBasicBlock *MBB : Behind)
    Part.Exits.push_back({MBB, MBB->SkipPHIsLabelsAndDebug(MBB->begin())});
  // Whoever comes from elsewhere has nothing to bring along.
  const bool IsPossible = all_of(Behind, [&](const MachineBasicBlock *MBB) {
    return all_of(MBB->predecessors(), [&](const MachineBasicBlock *Pred) {
      return Loop.contains(Pred);
    });
  });
  if (SplitSpillMode != BehindParts &&
      (!IsPossible || GetCost(BehindWriters) < GetCost(Part.Exits)))
    Part.Exits = BehindWriters;
  else if (!IsPossible)
    return false;
  for (const SplitPart::Position &Exit : Part.Exits) {
    Part.Gain -= getFrequency(*Exit.MBB);
    if (!Loop.contains(Exit.MBB))
      AddUntil(LIS->getMBBStartIdx(Exit.MBB), GetIndex(Exit));
  }
  return Part.Gain > 0;
}

/// Larger loops first: they contain the others.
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
// Stretches of a block
//===----------------------------------------------------------------------===//

bool KGPURAGreedy::findBlockPart(const LiveInterval &LI,
                                 ArrayRef<MachineInstr *> Instrs,
                                 SplitPart &Part) const {
  const Register Reg = LI.reg();
  MachineBasicBlock *MBB = Instrs.front()->getParent();
  const SlotIndex End = LIS->getInstructionIndex(*Instrs.back()).getDeadSlot();
  const double Frequency = getFrequency(*MBB);
  MachineInstr *LastWriter = nullptr;
  Part.Instrs.insert(Instrs.begin(), Instrs.end());
  for (MachineInstr *MI : Instrs) {
    const auto [Reads, Writes] = MI->readsWritesVirtualRegister(Reg);
    Part.Gain += (Reads + Writes) * Frequency;
    if (Writes)
      LastWriter = MI;
  }
  if (Instrs.front()->readsVirtualRegister(Reg)) {
    Part.Entries.push_back({MBB, Instrs.front()});
    Part.Gain -= Frequency;
  }
  if (LastWriter && LI.liveAt(End)) {
    Part.Exits.push_back({MBB, std::next(LastWriter->getIterator())});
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
    // The order ascends: all that follow are over the budget, too.
    if (!Registers.Limits.allow(Phys, RC))
      break;
    if (Registers.isBlocked(Phys))
      continue;
    SlotIndex Until = Matrix->findHolder(Part.Range, Phys);
    for (KGPURegisterInfo::RegAlias Alias :
         KGPURegisterInfo::getRegAliasSet(*TM, Phys))
      if (Until > Reach)
        Until = std::min(Until, Matrix->findHolder(Part.Range, Alias.Reg));
    if (Until == Part.Range.endIndex())
      return End;
    Reach = std::max(Reach, Until);
  }
  return Reach;
}

/// Sorts instructions as they stand in their block.
static void sortByPlace(MutableArrayRef<MachineInstr *> Instrs,
                        const LiveIntervals &LIS) {
  SmallVector<std::pair<SlotIndex, MachineInstr *>, 32> Places;
  for (MachineInstr *MI : Instrs)
    Places.push_back({LIS.getInstructionIndex(*MI), MI});
  sort(Places, less_first());
  copy(make_second_range(Places), Instrs.begin());
}

bool KGPURAGreedy::splitAmong(ArrayRef<MachineInstr *> Users,
                              const LiveInterval &LI,
                              SmallVectorImpl<Register> &Rest, FullGaps &Full) {
  const auto GetEnd = [&](const MachineInstr *MI) {
    return LIS->getInstructionIndex(*MI).getDeadSlot();
  };
  for (; Users.size() > 1; Users = Users.drop_front()) {
    // Until the next one reads: when later users leave, the value may end
    // there.
    const SlotIndex Start = LIS->getInstructionIndex(*Users[0]).getBaseIndex(),
                    Next = LIS->getInstructionIndex(*Users[1]).getRegSlot();
    if (Full.count({Start, Next}))
      continue;
    const SlotIndex Reach = findReach(LI, Start, GetEnd(Users.back()));
    if (Reach < Next) {
      Full.insert({Start, Next});
      continue;
    }
    // Halved until something is free for so long.
    for (ArrayRef<MachineInstr *> Stretch = Users; Stretch.size() > 1;
         Stretch = Stretch.take_front(Stretch.size() / 2)) {
      if (Reach < GetEnd(Stretch.back()))
        continue;
      SplitPart Part(LI.reg());
      if (!findBlockPart(LI, Stretch, Part))
        continue;
      // Eviction would only move the loads elsewhere.
      if (trySplit(Part, Rest, /*MayEvict=*/false))
        return true;
    }
  }
  return false;
}

bool KGPURAGreedy::splitInBlock(Register Reg, SmallVectorImpl<Register> &Rest,
                                FullGaps &Full) {
  SmallSetVector<MachineInstr *, 16> Users;
  const MachineInstr *Constant = findConstant(Reg);
  for (MachineInstr &MI : MRI->reg_nodbg_instructions(Reg))
    if (!MI.isTerminator() && &MI != Constant)
      Users.insert(&MI);
  MapVector<MachineBasicBlock *, SmallVector<MachineInstr *, 8>> Blocks;
  for (MachineInstr *MI : Users)
    Blocks[MI->getParent()].push_back(MI);
  return any_of(Blocks, [&](auto &Block) {
    SmallVectorImpl<MachineInstr *> &Instrs = Block.second;
    // Every user may begin a part, and all are tried again once one is found.
    constexpr unsigned MostUsers = 500;
    if (Instrs.size() > MostUsers)
      return false;
    sortByPlace(Instrs, *LIS);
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

MachineInstr *KGPURAGreedy::findConstant(Register Reg) const {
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
    // Others that are used less there, and have no reason for their place.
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

/// Gives the part a register of its own, which has \p Phys from now on. The
/// pieces that are left of the old one go to \p Rest.
void KGPURAGreedy::split(const SplitPart &Part, MCRegister Phys,
                         SmallVectorImpl<Register> &Rest) {
  const Register Old = Part.Range.reg();
  const Register New = MRI->createVirtualRegister(MRI->getRegClass(Old));
  const unsigned Cascade = info(Old).Cascade;
  // The part takes its writers with it: what is then left is no constant.
  MachineInstr *Constant = findConstant(Old);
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
    if (!Constant) {
      AddCopy(P, New, Old);
      continue;
    }
    TII.reMaterialize(*P.MBB, P.Before, New, /*SubIdx=*/0, *Constant,
                      *MRI->getTargetRegisterInfo());
    LIS->InsertMachineInstrInMaps(*std::prev(P.Before));
  }
  for (const SplitPart::Position &P : Part.Exits)
    AddCopy(P, Old, New);

  MRI->clearKillFlags(Old);
  LIS->removeInterval(Old);
  for (LiveInterval *Piece : computeIntervals(New)) {
    info(Piece->reg()).Cascade = Cascade;
    info(Piece->reg()).IsPart = true;
    assignKGPU(*Piece, Phys);
  }
  if (Constant && MRI->use_nodbg_empty(Old)) {
    LIS->RemoveMachineInstrFromMaps(*Constant);
    Constant->eraseFromParent();
  }
  if (!MRI->reg_nodbg_empty(Old))
    for (LiveInterval *Piece : computeIntervals(Old))
      Rest.push_back(Piece->reg());
}

SmallVector<Register, 8> KGPURAGreedy::trySplit(Register Reg) {
  SmallVector<Register, 8> Waiting = {Reg}, Rest;
  if (info(Reg).IsPart)
    return Waiting;
  FullGaps Full;
  while (!Waiting.empty()) {
    const Register Next = Waiting.pop_back_val();
    if (splitAroundLoop(Next, Waiting))
      Full.clear(); // Others may have made room.
    else if (!splitInBlock(Next, Waiting, Full))
      Rest.push_back(Next);
  }
  return Rest;
}
