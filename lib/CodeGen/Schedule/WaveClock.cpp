//===- WaveClock.cpp - What one wave has under way ------------------------===//

#include "CodeGen/Schedule/WaveClock.h"
#include "CodeGen/Target/KGPUInstrInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Cycles from the issue to the result, and for which an access keeps the
/// memory unit.
static constexpr unsigned ScalarLatency = 4, EFULatency = 10, LocalLatency = 13,
                          FarLatency = 23, TextureLatency = 47,
                          CyclesPerAccess = 4;

IssueUnit KGPU::getIssueUnit(const MachineInstr &MI) {
  if (KGPUInstrInfo::isTextureInstruction(MI))
    return IssueUnit::Texture;
  if (KGPUInstrInfo::isLDST(MI))
    return KGPUInstrInfo::getMemType(MI) == MEM_LOCAL ? IssueUnit::LocalMemory
                                                      : IssueUnit::FarMemory;
  if (KGPUInstrInfo::isEFU(MI))
    return IssueUnit::EFU;
  if (KGPUInstrInfo::isFakeMove(MI) || MI.isMetaInstruction())
    return IssueUnit::None;
  if (KGPUInstrInfo::getInstrClass(MI) == KIC_SYNC)
    return IssueUnit::Sync;
  return KGPUInstrInfo::isScalarALUInstr(MI, /*AnyOperands=*/false)
             ? IssueUnit::Scalar
             : IssueUnit::ALU;
}

bool KGPU::isSlow(IssueUnit Unit) { return Unit >= IssueUnit::EFU; }
bool KGPU::isFar(IssueUnit Unit) { return Unit >= IssueUnit::FarMemory; }

WaveClock::Wait WaveClock::getWait(unsigned Node) const {
  Wait Result;
  unsigned Start = std::max(Passed, Nodes[Node].Delay);
  for (const IssueNode::Edge &E : Nodes[Node].Before) {
    Start = std::max(Start, Starts[E.From] + E.Distance);
    Result.IsForNear |= E.WaitsForNear && Places[E.From] >= LastNear;
    Result.IsForFar |= E.WaitsForFar && Places[E.From] >= LastFar;
  }
  Result.Idle = Start - Passed;
  const unsigned Now = Slots + Stalls + Result.Idle;
  unsigned Ready = std::max(Now, Nodes[Node].SlowDelay);
  if (Result.IsForNear)
    Ready = std::max(Ready, NearReady);
  if (Result.IsForFar)
    Ready = std::max(Ready, FarReady);
  Result.Stall = Ready - Now;
  return Result;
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
  Places[Node] = NumIssued++;
  Starts[Node] = Passed;

  const IssueUnit Unit = Nodes[Node].Unit;
  Slots += Unit != IssueUnit::None;
  Passed += Unit == IssueUnit::ALU;
  const unsigned Now = Slots + Stalls;
  const auto Extend = [](unsigned &Ready, unsigned Until) {
    Ready = std::max(Ready, Until);
  };
  if (Unit == IssueUnit::Scalar)
    Extend(NearReady, Now + ScalarLatency);
  if (Unit == IssueUnit::EFU)
    Extend(NearReady, Now + EFULatency);
  if (Unit < IssueUnit::LocalMemory)
    return;
  // It has read its registers by then.
  MemoryFree = std::max(MemoryFree, Now) + CyclesPerAccess;
  Extend(NearReady, MemoryFree);
  if (Unit == IssueUnit::LocalMemory)
    Extend(NearReady, MemoryFree + LocalLatency);
  else
    Extend(FarReady, MemoryFree + (Unit == IssueUnit::Texture ? TextureLatency
                                                              : FarLatency));
}

unsigned WaveClock::getBusy() const {
  unsigned End = Passed;
  for (unsigned N = 0; N < Nodes.size(); ++N)
    End = std::max(End, Starts[N] + Nodes[N].Rest);
  return Slots + End - Passed;
}
