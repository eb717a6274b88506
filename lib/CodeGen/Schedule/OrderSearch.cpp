//===- OrderSearch.cpp - The order with the fewest idle cycles ------------===//

#include "CodeGen/Schedule/OrderSearch.h"
#include "CodeGen/Schedule/IssueDistance.h"
#include "CodeGen/Schedule/LatencyCalculator.h"
#include "CodeGen/Schedule/WaveClock.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/CodeGen/ScheduleDAGInstrs.h"

using namespace llvm;
using namespace llvm::KGPU;

static constexpr unsigned LongestDistance =
    LatencyDepRequirements::MAX_CYCLE_LATENCY;

//===----------------------------------------------------------------------===//
// What instructions wait for
//===----------------------------------------------------------------------===//

static IssueNode::Edge getEdge(const SDep &Dep, IssueUnit Reader) {
  const IssueUnit Writer = getIssueUnit(*Dep.getSUnit()->getInstr());
  const bool IsData = Dep.getKind() == SDep::Data && Dep.getReg();
  IssueNode::Edge Edge = {Dep.getSUnit()->NodeNum, 0, false, false, IsData};
  const bool IsOverwritten = Dep.getKind() == SDep::Output && Writer != Reader;
  if (!isSlow(Writer)) {
    if (IsData)
      Edge.Distance = Dep.getLatency();
    else if (IsOverwritten && isSlow(Reader))
      Edge.Distance = LongestDistance;
    return Edge;
  }
  const bool WaitsForResult = IsData || IsOverwritten;
  Edge.WaitsForFar = WaitsForResult && isFar(Writer);
  // Operands have been read soon, whatever the unit.
  Edge.WaitsForNear = (WaitsForResult && !isFar(Writer)) ||
                      (Dep.getKind() == SDep::Anti && Writer != Reader);
  return Edge;
}

static SmallVector<IssueNode, 0> getNodes(const ScheduleDAGInstrs &DAG,
                                          ArrayRef<unsigned> Delays) {
  SmallVector<IssueNode, 0> Nodes(DAG.SUnits.size());
  for (const SUnit &SU : DAG.SUnits) {
    IssueNode &Node = Nodes[SU.NodeNum];
    Node.Unit = getIssueUnit(*SU.getInstr());
    const unsigned Delay = Delays[SU.NodeNum];
    (Delay > LongestDistance ? Node.SlowDelay : Node.Delay) = Delay;
    for (const SDep &Dep : SU.Preds)
      if (!Dep.getSUnit()->isBoundaryNode() && !Dep.isWeak()) {
        Node.Before.push_back(getEdge(Dep, Node.Unit));
        Nodes[Dep.getSUnit()->NodeNum].Behind.push_back(SU.NodeNum);
      }
  }
  return Nodes;
}

namespace {

/// Looks for what is read soon behind a region: by its branch, by instructions
/// that have their places already, and by the next blocks.
class Followers {
public:
  Followers(const ScheduleDAGInstrs &DAG, MutableArrayRef<IssueNode> Nodes)
      : DAG(DAG), Nodes(Nodes) {
    for (const SUnit &SU : DAG.SUnits)
      for (const MachineOperand &Def : SU.getInstr()->operands())
        if (Def.isReg() && Def.isDef())
          Writers[Def.getReg()] = SU.NodeNum;
  }

  void setRests();

private:
  using Registers = SmallVector<Register, 8>;
  void enter(const MachineBasicBlock &MBB, MachineBasicBlock::const_iterator I,
             unsigned Passed, unsigned Depth, Registers Overwritten);
  void read(const MachineInstr &Reader, Register Reg, unsigned Passed);

  const ScheduleDAGInstrs &DAG;
  MutableArrayRef<IssueNode> Nodes;
  DenseMap<Register, unsigned> Writers;
};

} // namespace

void Followers::read(const MachineInstr &Reader, Register Reg,
                     unsigned Passed) {
  const auto Writer = Writers.find(Reg);
  if (Writer == Writers.end() || Nodes[Writer->second].Unit != IssueUnit::ALU)
    return;
  const unsigned Distance = getIssueDistance(
      *DAG.SUnits[Writer->second].getInstr(), Reg, Reader, Reg);
  unsigned &Rest = Nodes[Writer->second].Rest;
  Rest = std::max(Rest, Distance - std::min(Distance, Passed));
}

void Followers::enter(const MachineBasicBlock &MBB,
                      MachineBasicBlock::const_iterator I, unsigned Passed,
                      unsigned Depth, Registers Overwritten) {
  constexpr unsigned MostBlocks = 3;
  for (; I != MBB.end(); ++I) {
    if (I->isMetaInstruction())
      continue;
    if (Passed == LongestDistance)
      return;
    for (const MachineOperand &Use : I->operands())
      if (Use.isReg() && Use.isUse() &&
          !is_contained(Overwritten, Use.getReg()))
        read(*I, Use.getReg(), Passed);
    for (const MachineOperand &Def : I->operands())
      if (Def.isReg() && Def.isDef())
        Overwritten.push_back(Def.getReg());
    Passed += getIssueUnit(*I) == IssueUnit::ALU;
  }
  if (Depth == MostBlocks)
    return;
  // What follows a loop matters once, its next round every time.
  const auto IsNextRound = [&](const MachineBasicBlock *Next) {
    return Next->getNumber() <= MBB.getNumber();
  };
  const bool IsLatch = any_of(MBB.successors(), IsNextRound);
  for (const MachineBasicBlock *Next : MBB.successors())
    if (!IsLatch || IsNextRound(Next))
      enter(*Next, Next->begin(), Passed, Depth + 1, Overwritten);
}

void Followers::setRests() {
  const MachineBasicBlock &MBB = *DAG.SUnits.front().getInstr()->getParent();
  const MachineInstr *Exit = DAG.ExitSU.getInstr();
  enter(MBB, Exit ? Exit->getIterator() : MBB.end(), 0, 1, {});
}

//===----------------------------------------------------------------------===//
// Orders
//===----------------------------------------------------------------------===//

namespace {

/// What makes one instruction more urgent than another.
struct Policy {
  /// Cycles that results of slow units are reckoned to take.
  unsigned NearLatency, FarLatency;
  /// Idle cycles to accept rather than wait for a slow unit.
  unsigned Patience;
};

} // namespace

static constexpr Policy Policies[] = {{10, 23, 0}, {10, 23, 1}, {50, 100, 100}};

/// The cycles from each node to the end of the region.
static SmallVector<unsigned, 64>
getHeights(ArrayRef<IssueNode> Nodes, ArrayRef<unsigned> Now, const Policy &P) {
  SmallVector<unsigned, 64> Heights;
  for (const IssueNode &Node : Nodes)
    Heights.push_back(Node.Rest);
  for (unsigned N : reverse(Now))
    for (const IssueNode::Edge &E : Nodes[N].Before) {
      const unsigned Distance = !E.IsData        ? 1
                                : E.WaitsForFar  ? P.FarLatency
                                : E.WaitsForNear ? P.NearLatency
                                                 : std::max(E.Distance, 1u);
      Heights[E.From] = std::max(Heights[E.From], Heights[N] + Distance);
    }
  return Heights;
}

/// Issues what is most urgent of all that costs the fewest idle cycles.
static SmallVector<unsigned, 64> makeOrder(ArrayRef<IssueNode> Nodes,
                                           ArrayRef<unsigned> Heights,
                                           unsigned Patience) {
  SmallVector<unsigned, 64> Order, Ready, NumLeft;
  for (unsigned N = 0; N < Nodes.size(); ++N) {
    NumLeft.push_back(Nodes[N].Before.size());
    if (!NumLeft[N])
      Ready.push_back(N);
  }
  WaveClock Clock(Nodes);
  while (!Ready.empty()) {
    const auto GetRank = [&](unsigned N) {
      const WaveClock::Wait Wait = Clock.getWait(N);
      return std::make_tuple(Wait.Idle + (Wait.Stall ? Patience : 0),
                             ~Heights[N], N);
    };
    unsigned *Next = Ready.begin();
    auto Best = GetRank(*Next);
    for (unsigned &Other : drop_begin(Ready))
      if (const auto Rank = GetRank(Other); Rank < Best) {
        Best = Rank;
        Next = &Other;
      }
    const unsigned N = *Next;
    Ready.erase(Next);
    Clock.issue(N);
    Order.push_back(N);
    for (unsigned Behind : Nodes[N].Behind)
      if (!--NumLeft[Behind])
        Ready.push_back(Behind);
  }
  return Order;
}

static unsigned getCost(ArrayRef<IssueNode> Nodes, ArrayRef<unsigned> Order) {
  // So many waves share what one of them leaves free.
  constexpr unsigned NumWaves = 8;
  WaveClock Clock(Nodes);
  for (unsigned N : Order)
    Clock.issue(N);
  return Clock.getBusy() * NumWaves + Clock.getStalls();
}

SmallVector<unsigned, 64> KGPU::findOrder(const ScheduleDAGInstrs &DAG,
                                          ArrayRef<unsigned> Now,
                                          ArrayRef<unsigned> Delays) {
  SmallVector<IssueNode, 0> Nodes = getNodes(DAG, Delays);
  Followers(DAG, Nodes).setRests();
  SmallVector<unsigned, 64> Best(Now.begin(), Now.end());
  unsigned LeastCost = getCost(Nodes, Now);
  for (const Policy &P : Policies) {
    auto Order = makeOrder(Nodes, getHeights(Nodes, Now, P), P.Patience);
    const unsigned Cost = getCost(Nodes, Order);
    if (Cost < LeastCost) {
      LeastCost = Cost;
      Best = std::move(Order);
    }
  }
  return Best;
}
