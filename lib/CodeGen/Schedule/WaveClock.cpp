//===- WaveClock.cpp - Cycle model of a wave ------------------------------===//

#include "CodeGen/Schedule/WaveClock.h"
#include "Chip/Latencies.h"
#include "CodeGen/Target/KGPUInstrInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

IssueUnit KGPU::getIssueUnit(const MachineInstr &MI) {
  if (KGPUInstrInfo::isTextureInstruction(MI))
    return IssueUnit::Texture;
  if (KGPUInstrInfo::isLDST(MI))
    return KGPUInstrInfo::getMemType(MI) == MEM_LOCAL ? IssueUnit::LocalMemory
                                                      : IssueUnit::FarMemory;
  if (KGPUInstrInfo::isEFU(MI))
    return IssueUnit::EFU;
  if (KGPUInstrInfo::isFakeMove(MI) || !KGPUInstrInfo::isRealUse(MI) ||
      MI.isMetaInstruction())
    return IssueUnit::None;
  if (KGPUInstrInfo::getInstrClass(MI) == KIC_SYNC)
    return IssueUnit::Sync;
  return KGPUInstrInfo::isScalarALUInstr(MI, /*AnyOperands=*/false)
             ? IssueUnit::Scalar
             : IssueUnit::ALU;
}

bool KGPU::isSlow(IssueUnit Unit) { return Unit >= IssueUnit::EFU; }
bool KGPU::hasLongSync(IssueUnit Unit) { return Unit >= IssueUnit::FarMemory; }

unsigned KGPU::getMinLatency(IssueUnit Unit, bool IsLongSync) {
  switch (Unit) {
  case IssueUnit::EFU:
    return Latency::EFU;
  case IssueUnit::LocalMemory:
    return CyclesPerAccess + Latency::LocalMemory;
  case IssueUnit::FarMemory:
    return CyclesPerAccess + (IsLongSync ? Latency::FarMemory : 0);
  case IssueUnit::Texture:
    return CyclesPerAccess + (IsLongSync ? Latency::Texture : 0);
  default:
    return 0;
  }
}

WaveClock::WaveClock(ArrayRef<IssueNode> Nodes) : Nodes(Nodes) {
  Needs.reserve(Nodes.size());
  for (const IssueNode &Node : Nodes) {
    Needs.push_back({Node.Delay});
    NumALULeft += Node.Unit == IssueUnit::ALU;
    NumOthersLeft += Node.Unit > IssueUnit::ALU;
    End = std::max(End, Node.Delay + Node.Height);
    EndWithStalls =
        std::max(EndWithStalls,
                 std::max(Node.Delay, Node.SlowDelay) + Node.HeightWithStalls);
  }
}

void WaveClock::issue(unsigned Node) {
  const Wait Before = getWait(Node);
  Slots += Before.Idle;
  Passed += Before.Idle;
  Stalls += Before.Stall;
  if (Before.NeedsShortSync)
    LastShortSync = NumIssued;
  if (Before.NeedsLongSync)
    LastLongSync = NumIssued;
  ++NumIssued;
  End = std::max(End, Passed + Nodes[Node].Height);
  EndWithStalls =
      std::max(EndWithStalls, Slots + Stalls + Nodes[Node].HeightWithStalls);
  for (const IssueNode::Edge &E : Nodes[Node].Succs) {
    Need &Succ = Needs[E.To];
    Succ.Start = std::max(Succ.Start, Passed + E.Distance);
    if (E.NeedsShortSync)
      Succ.ShortSync = NumIssued;
    if (E.NeedsLongSync)
      Succ.LongSync = NumIssued;
  }

  const IssueUnit Unit = Nodes[Node].Unit;
  Slots += Unit != IssueUnit::None;
  Passed += Unit == IssueUnit::ALU;
  NumALULeft -= Unit == IssueUnit::ALU;
  NumOthersLeft -= Unit > IssueUnit::ALU;
  const unsigned Now = Slots + Stalls;
  const auto Extend = [](unsigned &SyncEnd, unsigned Until) {
    SyncEnd = std::max(SyncEnd, Until);
  };
  if (Unit == IssueUnit::Scalar)
    Extend(ShortSyncEnd, Now + Latency::Scalar);
  if (Unit == IssueUnit::EFU)
    Extend(ShortSyncEnd, Now + Latency::EFU);
  if (Unit < IssueUnit::LocalMemory)
    return;
  // By MemoryFree, the access has read its operands.
  MemoryFree = std::max(MemoryFree, Now) + CyclesPerAccess;
  Extend(ShortSyncEnd, MemoryFree);
  if (Unit == IssueUnit::LocalMemory)
    Extend(ShortSyncEnd, MemoryFree + Latency::LocalMemory);
  else
    Extend(LongSyncEnd,
           MemoryFree + (Unit == IssueUnit::Texture ? Latency::Texture
                                                    : Latency::FarMemory));
}
