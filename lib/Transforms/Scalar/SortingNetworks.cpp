//===- SortingNetworks.cpp - Shorten sorts and medians of a few integers --===//
//
// Sorts of a few elements become minima and maxima after unrolling. Simple
// algorithms, such as a bubble sort, exchange each element with each other one:
// 28 exchanges for 8 elements. Replaces them by the merge exchange sort of
// Batcher, which needs 19, without those that the program doesn't use:
//
//   l = min(a, b), h = max(a, b)             l = min(a, b), h = max(a, b)
//   m = min(h, c), top = max(h, c)     =>    m = min(h, c)
//   low = min(l, m), median = max(l, m)      median = max(l, m)
//
// A value is an element of the sorted list if that holds for all inputs of
// zeros and ones (the 0-1 principle). Floating-point numbers have no such
// order, since they may be NaN.
//
// Without this, medians of 9 pixels run 1.3 times as long.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/EquivalenceClasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
class SortingNetworks : public FunctionPass {
public:
  static char ID;
  SortingNetworks() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
  }
};

/// A minimum or maximum of two values.
struct MinMax {
  Intrinsic::ID Id = Intrinsic::not_intrinsic;
  Value *Operands[2];

  explicit MinMax(Value &V);
  bool isMax() const { return Id == Intrinsic::smax || Id == Intrinsic::umax; }
  bool isSigned() const {
    return Id == Intrinsic::smin || Id == Intrinsic::smax;
  }
};

/// One bit for each input of zeros and ones.
using TruthTable = SmallVector<uint64_t, 8>;

/// Exchanges the elements at two indexes if the first one is larger.
using Exchange = std::pair<unsigned, unsigned>;

/// Minima and maxima in a block that are computed from each other.
class Network {
public:
  explicit Network(SmallVectorImpl<Instruction *> &&Nodes)
      : Nodes(std::move(Nodes)) {}
  bool shorten();

private:
  bool collect();
  bool rank();
  TruthTable getInput(unsigned N) const;
  TruthTable getThreshold(unsigned Ones) const;
  unsigned markUsed(ArrayRef<Exchange> Sort,
                    SmallVectorImpl<std::pair<bool, bool>> &Used) const;

  SmallVector<Instruction *, 32> Nodes; ///< In program order.
  SmallSetVector<Value *, 16> Inputs;
  /// The nodes with other users, and their indexes in the sorted list.
  SmallMapVector<Instruction *, unsigned, 16> Outputs;
};
} // namespace

char SortingNetworks::ID;
INITIALIZE_PASS(SortingNetworks, "kgpu-sorting-networks",
                "Shorten sorts and medians", false, false)

FunctionPass *llvm::createSortingNetworksPass() { return new SortingNetworks; }

MinMax::MinMax(Value &V) {
  if (!V.getType()->isIntegerTy())
    return;
  Value *&X = Operands[0], *&Y = Operands[1];
  if (match(&V, m_SMin(m_Value(X), m_Value(Y))))
    Id = Intrinsic::smin;
  else if (match(&V, m_SMax(m_Value(X), m_Value(Y))))
    Id = Intrinsic::smax;
  else if (match(&V, m_UMin(m_Value(X), m_Value(Y))))
    Id = Intrinsic::umin;
  else if (match(&V, m_UMax(m_Value(X), m_Value(Y))))
    Id = Intrinsic::umax;
}

/// Returns the exchanges of Batcher's merge exchange sort (Knuth, The Art of
/// Computer Programming, volume 3, algorithm 5.2.2M).
static SmallVector<Exchange, 64> getMergeExchangeSort(unsigned Count) {
  SmallVector<Exchange, 64> Result;
  const unsigned First = PowerOf2Ceil(Count) / 2;
  for (unsigned P = First; P; P /= 2) {
    unsigned Q = First, R = 0, Distance = P;
    while (true) {
      for (unsigned N = 0; N + Distance < Count; ++N)
        if ((N & P) == R)
          Result.push_back({N, N + Distance});
      if (Q == P)
        break;
      Distance = Q - P;
      Q /= 2;
      R = P;
    }
  }
  return Result;
}

/// Finds the inputs, and the nodes that others use.
bool Network::collect() {
  constexpr unsigned MaxInputs = 16;
  SmallPtrSet<const Value *, 32> Own(Nodes.begin(), Nodes.end());
  for (Instruction *Node : Nodes) {
    for (Value *Operand : MinMax(*Node).Operands)
      if (!Own.count(Operand))
        Inputs.insert(Operand);
    if (!all_of(Node->users(), [&](const User *U) -> bool {
          // A select has a comparison with the same operands.
          return Own.count(U) ||
                 (isa<ICmpInst>(U) &&
                  all_of(U->users(), [&](const User *Select) -> bool {
                    return Own.count(Select);
                  }));
        }))
      Outputs[Node] = 0;
  }
  return Inputs.size() > 2 && Inputs.size() <= MaxInputs;
}

/// The values of input \p N.
TruthTable Network::getInput(unsigned N) const {
  constexpr uint64_t Patterns[] = {0xaaaaaaaaaaaaaaaa, 0xcccccccccccccccc,
                                   0xf0f0f0f0f0f0f0f0, 0xff00ff00ff00ff00,
                                   0xffff0000ffff0000, 0xffffffff00000000};
  TruthTable Result(std::max<size_t>((size_t(1) << Inputs.size()) / 64, 1));
  for (size_t Word = 0; Word != Result.size(); ++Word)
    Result[Word] = N < 6 ? Patterns[N] : -uint64_t(Word >> (N - 6) & 1);
  return Result;
}

/// Whether at least \p Ones inputs are 1.
TruthTable Network::getThreshold(unsigned Ones) const {
  TruthTable Result = getInput(0);
  const unsigned Mask = (1u << Inputs.size()) - 1;
  for (size_t Word = 0; Word != Result.size(); ++Word) {
    Result[Word] = 0;
    // The patterns of up to five inputs repeat.
    for (unsigned Bit = 0; Bit != 64; ++Bit)
      if (countPopulation(Word) + countPopulation(Bit & Mask) >= Ones)
        Result[Word] |= uint64_t(1) << Bit;
  }
  return Result;
}

/// Finds the indexes of all outputs in the sorted list.
bool Network::rank() {
  DenseMap<const Value *, TruthTable> Tables;
  for (const auto &Input : enumerate(Inputs))
    Tables[Input.value()] = getInput(Input.index());
  SmallVector<TruthTable, 17> Thresholds;
  for (unsigned Ones = 0; Ones <= Inputs.size(); ++Ones)
    Thresholds.push_back(getThreshold(Ones));
  for (Instruction *Node : Nodes) {
    const MinMax Operation(*Node);
    TruthTable Result = Tables[Operation.Operands[0]];
    const TruthTable &Other = Tables[Operation.Operands[1]];
    for (size_t Word = 0; Word != Result.size(); ++Word)
      Result[Word] = Operation.isMax() ? Result[Word] | Other[Word]
                                       : Result[Word] & Other[Word];
    if (Outputs.count(Node)) {
      const auto *Threshold = find(Thresholds, Result);
      if (Threshold == Thresholds.end() || Threshold == Thresholds.begin())
        return false;
      Outputs[Node] = Inputs.size() - (Threshold - Thresholds.begin());
    }
    Tables[Node] = std::move(Result);
  }
  return true;
}

/// Marks the minima and maxima that the outputs need. Returns their number.
unsigned Network::markUsed(ArrayRef<Exchange> Sort,
                           SmallVectorImpl<std::pair<bool, bool>> &Used) const {
  SmallVector<bool, 16> Needed(Inputs.size());
  for (const auto &Output : Outputs)
    Needed[Output.second] = true;
  unsigned Count = 0;
  Used.resize(Sort.size());
  for (unsigned N = Sort.size(); N--;) {
    bool &Low = Needed[Sort[N].first], &High = Needed[Sort[N].second];
    Used[N] = {Low, High};
    Count += Low + High;
    Low = High = Low || High;
  }
  return Count;
}

bool Network::shorten() {
  if (!collect())
    return false;
  // Even a single element in the middle takes more operations than that.
  if (Nodes.size() < Inputs.size() + Inputs.size() / 2 || !rank())
    return false;
  const SmallVector<Exchange, 64> Sort = getMergeExchangeSort(Inputs.size());
  SmallVector<std::pair<bool, bool>, 64> Used;
  if (markUsed(Sort, Used) >= Nodes.size())
    return false;
  // Each output depends on all inputs, which are therefore available.
  IRBuilder<> B(Outputs.front().first);
  const bool IsSigned = MinMax(*Nodes[0]).isSigned();
  SmallVector<Value *, 16> Elements(Inputs.begin(), Inputs.end());
  for (const auto &Step : enumerate(Sort)) {
    Value *&Low = Elements[Step.value().first],
          *&High = Elements[Step.value().second], *X = Low, *Y = High;
    if (Used[Step.index()].first)
      Low = B.CreateBinaryIntrinsic(
          IsSigned ? Intrinsic::smin : Intrinsic::umin, X, Y);
    if (Used[Step.index()].second)
      High = B.CreateBinaryIntrinsic(
          IsSigned ? Intrinsic::smax : Intrinsic::umax, X, Y);
  }
  for (const auto &[Node, Index] : Outputs)
    Node->replaceAllUsesWith(Elements[Index]);
  SmallVector<WeakTrackingVH, 32> Dead(Nodes.begin(), Nodes.end());
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Dead);
  return true;
}

bool SortingNetworks::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  constexpr unsigned MinNodes = 8;
  bool Changed = false;
  for (BasicBlock &Block : F) {
    SmallVector<Instruction *, 32> Found;
    for (Instruction &I : Block)
      if (isa<SelectInst, IntrinsicInst>(I) && MinMax(I).Id)
        Found.push_back(&I);
    if (Found.size() < MinNodes)
      continue;
    EquivalenceClasses<Instruction *> Connected;
    for (Instruction *Node : Found) {
      Connected.insert(Node);
      const MinMax Operation(*Node);
      for (Value *Operand : Operation.Operands) {
        auto *Other = dyn_cast<Instruction>(Operand);
        if (Other && Connected.findValue(Other) != Connected.end() &&
            MinMax(*Other).isSigned() == Operation.isSigned())
          Connected.unionSets(Node, Other);
      }
    }
    MapVector<Instruction *, SmallVector<Instruction *, 32>> Classes;
    for (Instruction *Node : Found)
      Classes[Connected.getLeaderValue(Node)].push_back(Node);
    for (auto &Class : Classes)
      if (Class.second.size() >= MinNodes)
        Changed |= Network(std::move(Class.second)).shorten();
  }
  return Changed;
}
