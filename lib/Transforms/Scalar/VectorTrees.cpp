//===- VectorTrees.cpp - Sums that are components of a vector -------------===//

#include "Transforms/Scalar/VectorTrees.h"
#include "IR/Metadata/VectorPlace.h"
#include "llvm/IR/BasicBlock.h"

using namespace llvm;
using namespace llvm::KGPU;

struct VectorTrees::Lane {
  Instruction *Root;
  ValueList Operands; ///< in the program's order
  ValueList Own;      ///< those that other lanes don't have
};

VectorTrees::VectorTrees(BasicBlock &Block, FloatRanks &Ranks) : Ranks(Ranks) {
  for (auto &Vector : findVectors(Block)) {
    erase_value(Vector, nullptr);
    Waiting.push_back(Vector);
  }
}

bool VectorTrees::handles(Instruction &Root, OperandPairs &Pairs,
                          SmallVectorImpl<Instruction *> &Dead) {
  if (!VectorPlace::of(Root))
    return false;
  const auto Vector = find_if(Waiting, [&Root](ArrayRef<Instruction *> V) {
    return is_contained(V, &Root);
  });
  // A vector that is done, or that came out of another one.
  if (Vector == Waiting.end())
    return !Single.count(&Root);
  const SmallVector<Instruction *, 4> Members = *Vector;
  Waiting.erase(Vector);
  if (reassociate(Members, Pairs, Dead))
    return true;
  Single.insert(Members.begin(), Members.end());
  return false;
}

namespace {

/// What speaks for another order.
class Judge {
public:
  /// An operand that all lanes have in the same place.
  void addCommon(const ValueEntry &Entry) {
    ++NumCommon;
    IsMixed |= UniformCommon && !Entry.isUniform();
    UniformCommon += Entry.isUniform();
    ConstantCommon += isa<Constant>(Entry.Op);
  }
  /// One that each lane has for itself, in the order of the lanes.
  void addOwn(ArrayRef<ValueEntry> Entries) {
    IsBehindCommon |= NumCommon != 0;
    const auto Others = make_filter_range(
        Entries, [&](const ValueEntry &E) { return E.Op != Entries[0].Op; });
    IsLastUniform = Entries[0].isUniform();
    UniformOwn += IsLastUniform && all_of(Others, [](const ValueEntry &E) {
                    return E.isUniform();
                  });
    ConstantOwn +=
        all_of(Others, [](const ValueEntry &E) { return isa<Constant>(E.Op); });
  }

  bool wantsNewOrder() const {
    return (IsBehindCommon && NumCommon >= 2) ||
           (UniformCommon >= 2 && IsMixed) || ConstantCommon >= 2 ||
           ConstantOwn >= 2 || (UniformOwn >= 2 && !IsLastUniform);
  }

private:
  unsigned NumCommon = 0, UniformCommon = 0, ConstantCommon = 0, UniformOwn = 0,
           ConstantOwn = 0;
  bool IsMixed = false, IsBehindCommon = false, IsLastUniform = false;
};

} // namespace

static void sortByRank(ValueList &Operands) {
  stable_sort(Operands, [](const ValueEntry &A, const ValueEntry &B) {
    return A.Rank > B.Rank;
  });
}

bool VectorTrees::reassociate(ArrayRef<Instruction *> Vector,
                              OperandPairs &Pairs,
                              SmallVectorImpl<Instruction *> &Dead) {
  constexpr size_t LeastOperands = 3;
  const Instruction &First = *Vector[0];
  SmallVector<Lane, 4> Lanes;
  FastMathFlags Flags;
  for (Instruction *I : Vector) {
    if (!isFloatTree(*I) || I->use_empty() || !I->isSameOperationAs(&First) ||
        !I->hasSameSubclassOptionalData(&First))
      return false;
    Lanes.push_back({I, {}, {}});
    Flags = collectOperands(*I, Lanes.back().Operands);
    if (Lanes.back().Operands.size() < LeastOperands ||
        Lanes.back().Operands.size() != Lanes[0].Operands.size())
      return false;
  }
  if (Lanes.size() < 2)
    return false;

  Judge Order;
  ValueList Common;
  for (size_t N = 0; N != Lanes[0].Operands.size(); ++N) {
    SmallVector<ValueEntry, 4> Entries;
    for (Lane &L : Lanes) {
      L.Operands[N].Rank = Ranks.get(L.Operands[N].Op);
      Entries.push_back(L.Operands[N]);
    }
    if (is_splat(Entries)) {
      Common.push_back(Entries[0]);
      Order.addCommon(Entries[0]);
      continue;
    }
    Order.addOwn(Entries);
    for (size_t L = 0; L != Lanes.size(); ++L)
      Lanes[L].Own.push_back(Entries[L]);
  }
  if (!Order.wantsNewOrder())
    return true;
  rebuildLanes(Lanes, Common, Flags, Pairs);
  for (const Lane &L : Lanes)
    retire(*L.Root, Dead);
  return true;
}

void VectorTrees::rebuildLanes(MutableArrayRef<Lane> Lanes, ValueList &Common,
                               FastMathFlags Flags, OperandPairs &Pairs) {
  sortByRank(Common);
  if (Common.size() > 2 && !Pairs.match(Common))
    Pairs.insert(Common);
  // The first one in the code has all that the others have in common.
  Instruction *Earliest = Lanes[0].Root;
  for (const Lane &L : Lanes)
    if (L.Root->comesBefore(Earliest))
      Earliest = L.Root;
  pairEqualOperands(*Earliest, Flags, Common);

  SmallVector<SmallVector<Instruction *, 8>, 4> Nodes;
  for (Lane &L : Lanes) {
    sortByRank(L.Own);
    Nodes.push_back(rebuild(*L.Root, Flags, Common, L.Own));
  }
  // Step by step, the new trees are vectors again.
  for (size_t Step = 0; Step != Nodes[0].size(); ++Step) {
    SmallVector<Value *, 4> Components;
    for (const auto &Tree : Nodes)
      Components.push_back(Tree[Step]);
    VectorPlace::mark(Components);
  }
}
