//===- OrderSearch.cpp - List scheduling: the fewest idle cycles ----------===//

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

static IssueNode::Edge getEdge(const SDep &Dep, IssueUnit Writer, unsigned To,
                               IssueUnit Reader) {
  const bool IsData = Dep.getKind() == SDep::Data && Dep.getReg();
  IssueNode::Edge Edge = {To, 0, false, false, IsData};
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
  for (const SUnit &SU : DAG.SUnits)
    Nodes[SU.NodeNum].Unit = getIssueUnit(*SU.getInstr());
  for (const SUnit &SU : DAG.SUnits) {
    IssueNode &Node = Nodes[SU.NodeNum];
    const unsigned Delay = Delays[SU.NodeNum];
    (Delay > LongestDistance ? Node.SlowDelay : Node.Delay) = Delay;
    for (const SDep &Dep : SU.Preds)
      if (!Dep.getSUnit()->isBoundaryNode() && !Dep.isWeak()) {
        IssueNode &Before = Nodes[Dep.getSUnit()->NodeNum];
        Before.Behind.push_back(
            getEdge(Dep, Before.Unit, SU.NodeNum, Node.Unit));
        ++Node.NumBefore;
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
  // What follows a loop matters once, its next iteration every time.
  const auto IsNextIteration = [&](const MachineBasicBlock *Next) {
    return Next->getNumber() <= MBB.getNumber();
  };
  const bool IsLatch = any_of(MBB.successors(), IsNextIteration);
  for (const MachineBasicBlock *Next : MBB.successors())
    if (!IsLatch || IsNextIteration(Next))
      enter(*Next, Next->begin(), Passed, Depth + 1, Overwritten);
}

void Followers::setRests() {
  const MachineBasicBlock &MBB = *DAG.SUnits.front().getInstr()->getParent();
  const MachineInstr *Exit = DAG.ExitSU.getInstr();
  enter(MBB, Exit ? Exit->getIterator() : MBB.end(), 0, 1, {});
}

static void setHeights(MutableArrayRef<IssueNode> Nodes,
                       ArrayRef<unsigned> Now) {
  for (unsigned N : reverse(Now)) {
    IssueNode &Node = Nodes[N];
    const unsigned IsALU = Node.Unit == IssueUnit::ALU,
                   HasWord = Node.Unit != IssueUnit::None;
    Node.Height = Node.Rest;
    Node.HeightWithStalls = std::max(Node.Rest, HasWord);
    for (const IssueNode::Edge &E : Node.Behind) {
      const unsigned Wait = E.WaitsForNear || E.WaitsForFar
                                ? getLeastLatency(Node.Unit, E.WaitsForFar)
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
// Orders
//===----------------------------------------------------------------------===//

namespace {

/// An order of all nodes, and what it costs.
struct Order {
  SmallVector<unsigned, 64> Nodes;
  unsigned Cost;
};

} // namespace

/// Idle cycles to accept rather than wait for a slow unit, one try after the
/// other.
static constexpr unsigned Patiences[] = {0, 1, 100};

/// So many waves share what one of them leaves free.
static constexpr unsigned NumWaves = 8;

static unsigned getCost(const WaveClock &Clock) {
  return Clock.getBusy() * NumWaves + Clock.getStalls();
}

static unsigned getCost(WaveClock Clock, ArrayRef<unsigned> Order) {
  for (unsigned N : Order)
    Clock.issue(N);
  return getCost(Clock);
}

/// What makes nodes urgent: the cycles from each to the end of the region, with
/// the same for all units of a kind.
static SmallVector<unsigned, 64> getUrgencies(ArrayRef<IssueNode> Nodes,
                                              ArrayRef<unsigned> Now) {
  constexpr unsigned Near = 10, Far = 23;
  SmallVector<unsigned, 64> Urgencies(Nodes.size());
  for (unsigned N : reverse(Now)) {
    Urgencies[N] = Nodes[N].Rest;
    for (const IssueNode::Edge &E : Nodes[N].Behind) {
      const unsigned Distance = !E.IsData        ? 1
                                : E.WaitsForFar  ? Far
                                : E.WaitsForNear ? Near
                                                 : std::max(E.Distance, 1u);
      Urgencies[N] = std::max(Urgencies[N], Urgencies[E.To] + Distance);
    }
  }
  return Urgencies;
}

/// Issues what is most urgent of all that costs the fewest idle cycles. Stops
/// when the order is sure to cost no less than \p Limit.
static Order makeOrder(ArrayRef<IssueNode> Nodes, WaveClock Clock,
                       ArrayRef<unsigned> Urgencies, unsigned Patience,
                       unsigned Limit) {
  Order Result;
  // The most urgent ones come first, so that the first that costs nothing is
  // the best of all.
  SmallVector<unsigned, 64> Ready, NumLeft;
  const auto AddReady = [&](unsigned New) {
    const auto IsMoreUrgent = [&](unsigned A, unsigned B) {
      return Urgencies[A] != Urgencies[B] ? Urgencies[A] > Urgencies[B] : A < B;
    };
    Ready.insert(upper_bound(Ready, New, IsMoreUrgent), New);
  };
  for (unsigned N = 0; N < Nodes.size(); ++N) {
    NumLeft.push_back(Nodes[N].NumBefore);
    if (!NumLeft[N])
      AddReady(N);
  }
  while (!Ready.empty() && getCost(Clock) < Limit) {
    unsigned *Next = nullptr, Least = ~0u;
    for (unsigned &Other : Ready) {
      const WaveClock::Wait Wait = Clock.getWait(Other);
      const unsigned Lost = Wait.Idle + (Wait.Stall ? Patience : 0);
      if (Lost < Least) {
        Least = Lost;
        Next = &Other;
      }
      if (!Lost)
        break;
    }
    const unsigned N = *Next;
    Ready.erase(Next);
    Clock.issue(N);
    Result.Nodes.push_back(N);
    for (const IssueNode::Edge &E : Nodes[N].Behind)
      if (!--NumLeft[E.To])
        AddReady(E.To);
  }
  Result.Cost = getCost(Clock);
  return Result;
}

/// Whether a slow unit is ever waited for. If not, patience makes no
/// difference.
static bool hasWaits(ArrayRef<IssueNode> Nodes) {
  return any_of(Nodes, [](const IssueNode &Node) {
    return Node.SlowDelay || any_of(Node.Behind, [](const IssueNode::Edge &E) {
             return E.WaitsForNear || E.WaitsForFar;
           });
  });
}

SmallVector<unsigned, 64> KGPU::findOrder(const ScheduleDAGInstrs &DAG,
                                          ArrayRef<unsigned> Now,
                                          ArrayRef<unsigned> Delays) {
  SmallVector<IssueNode, 0> Nodes = getNodes(DAG, Delays);
  Followers(DAG, Nodes).setRests();
  setHeights(Nodes, Now);
  const WaveClock Clock(Nodes);
  const unsigned LeastCost = getCost(Clock);
  Order Best = {{Now.begin(), Now.end()}, getCost(Clock, Now)};
  if (Best.Cost == LeastCost)
    return Best.Nodes;
  const auto Urgencies = getUrgencies(Nodes, Now);
  const size_t NumTries = hasWaits(Nodes) ? std::size(Patiences) : 1;
  for (const unsigned Patience : makeArrayRef(Patiences, NumTries)) {
    Order New = makeOrder(Nodes, Clock, Urgencies, Patience, Best.Cost);
    if (New.Cost < Best.Cost)
      Best = std::move(New);
    if (Best.Cost == LeastCost)
      break;
  }
  return Best.Nodes;
}
