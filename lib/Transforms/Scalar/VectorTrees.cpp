//===- VectorTrees.cpp - Reassociate all elements of a vector alike -------===//

#include "Transforms/Scalar/VectorTrees.h"
#include "IR/Metadata/VectorComponent.h"
#include "llvm/IR/BasicBlock.h"

using namespace llvm;
using namespace llvm::KGPU;

struct VectorTrees::Component {
  Instruction *Root;
  ValueList Operands; ///< All operands, outermost first.
  ValueList Distinct; ///< The operands that differ between components.
};

VectorTrees::VectorTrees(BasicBlock &Block, FloatRanks &Ranks) : Ranks(Ranks) {
  for (auto &Vector : findVectors(Block)) {
    erase_value(Vector, nullptr);
    Unvisited.push_back(Vector);
  }
}

bool VectorTrees::visit(Instruction &Root, OperandPairs &Pairs,
                        SmallVectorImpl<Instruction *> &Dead) {
  if (!VectorComponent::of(Root))
    return false;
  const auto Vector = find_if(Unvisited, [&Root](ArrayRef<Instruction *> V) {
    return is_contained(V, &Root);
  });
  // The vector has been visited, or is the result of reassociating another one.
  if (Vector == Unvisited.end())
    return !Scalars.count(&Root);
  const SmallVector<Instruction *, 4> Members = *Vector;
  Unvisited.erase(Vector);
  if (reassociate(Members, Pairs, Dead))
    return true;
  Scalars.insert(Members.begin(), Members.end());
  return false;
}

namespace {

/// Decides whether to reassociate a vector, by its operands from the outermost
/// to the innermost.
class ReassociationHeuristic {
public:
  /// Adds an operand that all components share.
  void addCommon(const ValueEntry &Entry) {
    ++NumCommon;
    IsUniformOutside |= UniformCommon && !Entry.isUniform();
    UniformCommon += Entry.isUniform();
    ConstantCommon += isa<Constant>(Entry.Op);
  }
  /// Adds an operand that differs, as the \p Entries of all components.
  void addDistinct(ArrayRef<ValueEntry> Entries) {
    IsCommonOutside |= NumCommon != 0;
    IsLastUniform = Entries[0].isUniform();
    UniformDistinct +=
        all_of(Entries, [](const ValueEntry &E) { return E.isUniform(); });
    ConstantDistinct += all_of(
        Entries, [](const ValueEntry &E) { return isa<Constant>(E.Op); });
  }

  bool isProfitable() const {
    return (IsCommonOutside && NumCommon >= 2) ||
           (UniformCommon >= 2 && IsUniformOutside) || ConstantCommon >= 2 ||
           ConstantDistinct >= 2 || (UniformDistinct >= 2 && !IsLastUniform);
  }

private:
  unsigned NumCommon = 0, UniformCommon = 0, ConstantCommon = 0,
           UniformDistinct = 0, ConstantDistinct = 0;
  /// Whether a common operand is used after one that differs.
  bool IsCommonOutside = false;
  /// Whether a uniform common operand is used after one that isn't uniform.
  bool IsUniformOutside = false;
  /// Whether the innermost operand that differs is uniform.
  bool IsLastUniform = false;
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
  constexpr size_t MinOperands = 3;
  const Instruction &First = *Vector[0];
  SmallVector<Component, 4> Components;
  FastMathFlags Flags;
  for (Instruction *I : Vector) {
    if (!isFloatTree(*I) || I->use_empty() || !I->isSameOperationAs(&First) ||
        !I->hasSameSubclassOptionalData(&First))
      return false;
    Components.push_back({I, {}, {}});
    Flags = collectOperands(*I, Components.back().Operands);
    if (Components.back().Operands.size() < MinOperands ||
        Components.back().Operands.size() != Components[0].Operands.size())
      return false;
  }
  if (Components.size() < 2)
    return false;

  ReassociationHeuristic Heuristic;
  ValueList Common;
  for (size_t N = 0; N != Components[0].Operands.size(); ++N) {
    SmallVector<ValueEntry, 4> Entries;
    for (Component &C : Components) {
      C.Operands[N].Rank = Ranks.get(C.Operands[N].Op);
      Entries.push_back(C.Operands[N]);
    }
    if (is_splat(Entries)) {
      Common.push_back(Entries[0]);
      Heuristic.addCommon(Entries[0]);
      continue;
    }
    Heuristic.addDistinct(Entries);
    for (size_t C = 0; C != Components.size(); ++C)
      Components[C].Distinct.push_back(Entries[C]);
  }
  if (!Heuristic.isProfitable())
    return true;
  rebuildAll(Components, Common, Flags, Pairs);
  for (const Component &C : Components)
    retire(*C.Root, Dead);
  return true;
}

void VectorTrees::rebuildAll(MutableArrayRef<Component> Components,
                             ValueList &Common, FastMathFlags Flags,
                             OperandPairs &Pairs) {
  sortByRank(Common);
  if (Common.size() > 2 && !Pairs.match(Common))
    Pairs.insert(Common);
  // Common pairs have to be defined before the roots of all components.
  Instruction *Earliest = Components[0].Root;
  for (const Component &C : Components)
    if (C.Root->comesBefore(Earliest))
      Earliest = C.Root;
  pairEqualOperands(*Earliest, Flags, Common);

  SmallVector<SmallVector<Instruction *, 8>, 4> Trees;
  for (Component &C : Components) {
    sortByRank(C.Distinct);
    Trees.push_back(rebuild(*C.Root, Flags, Common, C.Distinct));
  }
  // The nodes of each step are the components of a vector, too.
  for (size_t Step = 0; Step != Trees[0].size(); ++Step) {
    SmallVector<Value *, 4> Nodes;
    for (const auto &Tree : Trees)
      Nodes.push_back(Tree[Step]);
    VectorComponent::mark(Nodes);
  }
}
