//===- OrderSearch.cpp - List scheduling for the fewest idle cycles -------===//

#include "CodeGen/Schedule/OrderSearch.h"
#include "CodeGen/Schedule/IssueDistance.h"
#include "CodeGen/Schedule/LatencyCalculator.h"
#include "CodeGen/Schedule/WaveClock.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/CodeGen/ScheduleDAGInstrs.h"

using namespace llvm;
using namespace llvm::KGPU;

static constexpr unsigned MaxALULatency =
    LatencyDepRequirements::MAX_CYCLE_LATENCY;

//===----------------------------------------------------------------------===//
// Dependences
//===----------------------------------------------------------------------===//

/// The edge for \p Dep, from an instruction of unit \p PredUnit to node \p To
/// of unit \p SuccUnit.
static IssueNode::Edge getEdge(const SDep &Dep, IssueUnit PredUnit, unsigned To,
                               IssueUnit SuccUnit) {
  const bool IsData = Dep.getKind() == SDep::Data && Dep.getReg();
  IssueNode::Edge Edge = {To, 0, false, false, IsData};
  const bool IsOverwritten =
      Dep.getKind() == SDep::Output && PredUnit != SuccUnit;
  if (!isSlow(PredUnit)) {
    if (IsData)
      Edge.Distance = Dep.getLatency();
    else if (IsOverwritten && isSlow(SuccUnit))
      Edge.Distance = MaxALULatency;
    return Edge;
  }
  const bool NeedsResult = IsData || IsOverwritten;
  Edge.NeedsLongSync = NeedsResult && hasLongSync(PredUnit);
  // A short sync is enough to wait until any unit has read its operands.
  Edge.NeedsShortSync = (NeedsResult && !hasLongSync(PredUnit)) ||
                        (Dep.getKind() == SDep::Anti && PredUnit != SuccUnit);
  return Edge;
}

static SmallVector<IssueNode, 0> getNodes(const ScheduleDAGInstrs &DAG,
                                          ArrayRef<unsigned> Delays) {
  SmallVector<IssueNode, 0> Nodes(DAG.SUnits.size());
  for (const SUnit &SU : DAG.SUnits)
    Nodes[SU.NodeNum].Unit = getIssueUnit(*SU.getInstr());
  for (const SUnit &SU : DAG.SUnits) {
    IssueNode &Node = Nodes[SU.NodeNum];
    const unsigned Delay = Delays[SU.NodeNum];
    (Delay > MaxALULatency ? Node.SlowDelay : Node.Delay) = Delay;
    for (const SDep &Dep : SU.Preds)
      if (!Dep.getSUnit()->isBoundaryNode() && !Dep.isWeak()) {
        IssueNode &Pred = Nodes[Dep.getSUnit()->NodeNum];
        Pred.Succs.push_back(getEdge(Dep, Pred.Unit, SU.NodeNum, Node.Unit));
        ++Node.NumPreds;
      }
  }
  return Nodes;
}

namespace {

/// Finds uses of ALU results shortly after the region: in its branch, in later
/// instructions of the block, and in the next blocks.
class ExitLatencies {
public:
  ExitLatencies(const ScheduleDAGInstrs &DAG, MutableArrayRef<IssueNode> Nodes)
      : DAG(DAG), Nodes(Nodes) {
    for (const SUnit &SU : DAG.SUnits)
      for (const MachineOperand &Def : SU.getInstr()->operands())
        if (Def.isReg() && Def.isDef())
          Defs[Def.getReg()] = SU.NodeNum;
  }

  /// Sets IssueNode::ExitLatency of all nodes.
  void compute();

private:
  using Registers = SmallVector<Register, 8>;
  void visit(const MachineBasicBlock &MBB, MachineBasicBlock::const_iterator I,
             unsigned Passed, unsigned Depth, Registers Redefined);
  void addUse(const MachineInstr &User, Register Reg, unsigned Passed);

  const ScheduleDAGInstrs &DAG;
  MutableArrayRef<IssueNode> Nodes;
  DenseMap<Register, unsigned> Defs; ///< Node numbers of the last definitions.
};

} // namespace

/// Adds the use of \p Reg by \p User, which issues \p Passed cycles after the
/// region.
void ExitLatencies::addUse(const MachineInstr &User, Register Reg,
                           unsigned Passed) {
  const auto Def = Defs.find(Reg);
  if (Def == Defs.end() || Nodes[Def->second].Unit != IssueUnit::ALU)
    return;
  const unsigned Distance =
      getIssueDistance(*DAG.SUnits[Def->second].getInstr(), Reg, User, Reg);
  unsigned &Latency = Nodes[Def->second].ExitLatency;
  Latency = std::max(Latency, Distance - std::min(Distance, Passed));
}

/// Adds the uses from \p I on in \p MBB and the next blocks, as long as results
/// of the region can be pending.
void ExitLatencies::visit(const MachineBasicBlock &MBB,
                          MachineBasicBlock::const_iterator I, unsigned Passed,
                          unsigned Depth, Registers Redefined) {
  constexpr unsigned MaxBlocks = 3;
  for (; I != MBB.end(); ++I) {
    if (I->isMetaInstruction())
      continue;
    if (Passed == MaxALULatency)
      return;
    for (const MachineOperand &Use : I->operands())
      if (Use.isReg() && Use.isUse() && !is_contained(Redefined, Use.getReg()))
        addUse(*I, Use.getReg(), Passed);
    for (const MachineOperand &Def : I->operands())
      if (Def.isReg() && Def.isDef())
        Redefined.push_back(Def.getReg());
    Passed += getIssueUnit(*I) == IssueUnit::ALU;
  }
  if (Depth == MaxBlocks)
    return;
  // From a latch, only follow the back edge, which is taken more often than the
  // exit.
  const auto IsBackEdge = [&](const MachineBasicBlock *Succ) {
    return Succ->getNumber() <= MBB.getNumber();
  };
  const bool IsLatch = any_of(MBB.successors(), IsBackEdge);
  for (const MachineBasicBlock *Succ : MBB.successors())
    if (!IsLatch || IsBackEdge(Succ))
      visit(*Succ, Succ->begin(), Passed, Depth + 1, Redefined);
}

void ExitLatencies::compute() {
  const MachineBasicBlock &MBB = *DAG.SUnits.front().getInstr()->getParent();
  const MachineInstr *Exit = DAG.ExitSU.getInstr();
  visit(MBB, Exit ? Exit->getIterator() : MBB.end(), 0, 1, {});
}

static void setHeights(MutableArrayRef<IssueNode> Nodes,
                       ArrayRef<unsigned> Current) {
  for (unsigned N : reverse(Current)) {
    IssueNode &Node = Nodes[N];
    const unsigned IsALU = Node.Unit == IssueUnit::ALU,
                   HasWord = Node.Unit != IssueUnit::None;
    Node.Height = Node.ExitLatency;
    Node.HeightWithStalls = std::max(Node.ExitLatency, HasWord);
    for (const IssueNode::Edge &E : Node.Succs) {
      const unsigned Wait = E.NeedsShortSync || E.NeedsLongSync
                                ? getMinLatency(Node.Unit, E.NeedsLongSync)
                                : 0;
      Node.Height = std::max(Node.Height,
                             std::max(E.Distance, IsALU) + Nodes[E.To].Height);
      Node.HeightWithStalls =
          std::max(Node.HeightWithStalls, std::max(E.Distance, HasWord + Wait) +
                                              Nodes[E.To].HeightWithStalls);
    }
  }
}

//===----------------------------------------------------------------------===//
// List scheduling
//===----------------------------------------------------------------------===//

namespace {

struct Order {
  SmallVector<unsigned, 64> Nodes;
  unsigned Cost;
};

} // namespace

/// The penalties to try for a wait at a sync flag, in idle cycles.
static constexpr unsigned StallPenalties[] = {0, 1, 100};

/// The number of waves to assume per processor. Cycles that are lost to all of
/// them cost more than those in which only one wave waits.
static constexpr unsigned NumWaves = 8;

static unsigned getCost(const WaveClock &Clock) {
  return Clock.getBusy() * NumWaves + Clock.getStalls();
}

static unsigned getCost(WaveClock Clock, ArrayRef<unsigned> Order) {
  for (unsigned N : Order)
    Clock.issue(N);
  return getCost(Clock);
}

/// The length of the critical path from each node to the end of the region,
/// with typical latencies for slow units.
static SmallVector<unsigned, 64> getPriorities(ArrayRef<IssueNode> Nodes,
                                               ArrayRef<unsigned> Current) {
  constexpr unsigned ShortSync = 10, LongSync = 23;
  SmallVector<unsigned, 64> Priorities(Nodes.size());
  for (unsigned N : reverse(Current)) {
    Priorities[N] = Nodes[N].ExitLatency;
    for (const IssueNode::Edge &E : Nodes[N].Succs) {
      const unsigned Distance = !E.IsData          ? 1
                                : E.NeedsLongSync  ? LongSync
                                : E.NeedsShortSync ? ShortSync
                                                   : std::max(E.Distance, 1u);
      Priorities[N] = std::max(Priorities[N], Priorities[E.To] + Distance);
    }
  }
  return Priorities;
}

/// Schedules the nodes top-down. Selects the ready node with the fewest idle
/// cycles, and among these the one with the highest priority. Stops as soon as
/// the cost can't be less than \p Limit.
static Order schedule(ArrayRef<IssueNode> Nodes, WaveClock Clock,
                      ArrayRef<unsigned> Priorities, unsigned StallPenalty,
                      unsigned Limit) {
  Order Result;
  // Sorted by priority, so that the first node without idle cycles is the best.
  SmallVector<unsigned, 64> Ready, NumPredsLeft;
  const auto AddReady = [&](unsigned New) {
    const auto HasPriority = [&](unsigned A, unsigned B) {
      return Priorities[A] != Priorities[B] ? Priorities[A] > Priorities[B]
                                            : A < B;
    };
    Ready.insert(upper_bound(Ready, New, HasPriority), New);
  };
  for (unsigned N = 0; N < Nodes.size(); ++N) {
    NumPredsLeft.push_back(Nodes[N].NumPreds);
    if (!NumPredsLeft[N])
      AddReady(N);
  }
  while (!Ready.empty() && getCost(Clock) < Limit) {
    unsigned *Next = nullptr, Min = ~0u;
    for (unsigned &Other : Ready) {
      const WaveClock::Wait Wait = Clock.getWait(Other);
      const unsigned Lost = Wait.Idle + (Wait.Stall ? StallPenalty : 0);
      if (Lost < Min) {
        Min = Lost;
        Next = &Other;
      }
      if (!Lost)
        break;
    }
    const unsigned N = *Next;
    Ready.erase(Next);
    Clock.issue(N);
    Result.Nodes.push_back(N);
    for (const IssueNode::Edge &E : Nodes[N].Succs)
      if (!--NumPredsLeft[E.To])
        AddReady(E.To);
  }
  Result.Cost = getCost(Clock);
  return Result;
}

/// Whether a node may wait for a slow unit. If not, the stall penalty has no
/// effect.
static bool hasStalls(ArrayRef<IssueNode> Nodes) {
  return any_of(Nodes, [](const IssueNode &Node) {
    return Node.SlowDelay || any_of(Node.Succs, [](const IssueNode::Edge &E) {
             return E.NeedsShortSync || E.NeedsLongSync;
           });
  });
}

SmallVector<unsigned, 64> KGPU::findOrder(const ScheduleDAGInstrs &DAG,
                                          ArrayRef<unsigned> Current,
                                          ArrayRef<unsigned> Delays) {
  SmallVector<IssueNode, 0> Nodes = getNodes(DAG, Delays);
  ExitLatencies(DAG, Nodes).compute();
  setHeights(Nodes, Current);
  const WaveClock Clock(Nodes);
  const unsigned MinCost = getCost(Clock);
  Order Best = {{Current.begin(), Current.end()}, getCost(Clock, Current)};
  if (Best.Cost == MinCost)
    return Best.Nodes;
  const auto Priorities = getPriorities(Nodes, Current);
  const size_t NumTries = hasStalls(Nodes) ? std::size(StallPenalties) : 1;
  for (const unsigned StallPenalty : makeArrayRef(StallPenalties, NumTries)) {
    Order New = schedule(Nodes, Clock, Priorities, StallPenalty, Best.Cost);
    if (New.Cost < Best.Cost)
      Best = std::move(New);
    if (Best.Cost == MinCost)
      break;
  }
  return Best.Nodes;
}
