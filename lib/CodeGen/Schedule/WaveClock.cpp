//===- WaveClock.cpp - What one wave has under way ------------------------===//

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
bool KGPU::isFar(IssueUnit Unit) { return Unit >= IssueUnit::FarMemory; }

unsigned KGPU::getLeastLatency(IssueUnit Unit, bool OfFar) {
  switch (Unit) {
  case IssueUnit::EFU:
    return Latency::EFU;
  case IssueUnit::LocalMemory:
    return CyclesPerAccess + Latency::LocalMemory;
  case IssueUnit::FarMemory:
    return CyclesPerAccess + (OfFar ? Latency::FarMemory : 0);
  case IssueUnit::Texture:
    return CyclesPerAccess + (OfFar ? Latency::Texture : 0);
  default:
    return 0;
  }
}

WaveClock::WaveClock(ArrayRef<IssueNode> Nodes) : Nodes(Nodes) {
  Needs.reserve(Nodes.size());
  for (const IssueNode &Node : Nodes) {
    Needs.push_back({Node.Delay});
    ALULeft += Node.Unit == IssueUnit::ALU;
    OthersLeft += Node.Unit > IssueUnit::ALU;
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
  if (Before.IsForNear)
    LastNear = NumIssued;
  if (Before.IsForFar)
    LastFar = NumIssued;
  ++NumIssued;
  End = std::max(End, Passed + Nodes[Node].Height);
  EndWithStalls =
      std::max(EndWithStalls, Slots + Stalls + Nodes[Node].HeightWithStalls);
  for (const IssueNode::Edge &E : Nodes[Node].Behind) {
    Need &Other = Needs[E.To];
    Other.Start = std::max(Other.Start, Passed + E.Distance);
    if (E.WaitsForNear)
      Other.Near = NumIssued;
    if (E.WaitsForFar)
      Other.Far = NumIssued;
  }

  const IssueUnit Unit = Nodes[Node].Unit;
  Slots += Unit != IssueUnit::None;
  Passed += Unit == IssueUnit::ALU;
  ALULeft -= Unit == IssueUnit::ALU;
  OthersLeft -= Unit > IssueUnit::ALU;
  const unsigned Now = Slots + Stalls;
  const auto Extend = [](unsigned &Ready, unsigned Until) {
    Ready = std::max(Ready, Until);
  };
  if (Unit == IssueUnit::Scalar)
    Extend(NearReady, Now + Latency::Scalar);
  if (Unit == IssueUnit::EFU)
    Extend(NearReady, Now + Latency::EFU);
  if (Unit < IssueUnit::LocalMemory)
    return;
  // It has read its registers by then.
  MemoryFree = std::max(MemoryFree, Now) + CyclesPerAccess;
  Extend(NearReady, MemoryFree);
  if (Unit == IssueUnit::LocalMemory)
    Extend(NearReady, MemoryFree + Latency::LocalMemory);
  else
    Extend(FarReady,
           MemoryFree + (Unit == IssueUnit::Texture ? Latency::Texture
                                                    : Latency::FarMemory));
}
