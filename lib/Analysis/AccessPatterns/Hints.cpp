//===- Hints.cpp - What would bring accesses closer -----------------------===//

#include "Analysis/AccessPatterns/Hints.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

Optional<FloatSum> KGPU::getElements(const Optional<FloatSum> &Way,
                                     const Access &A) {
  return Way && A.Place.size() == 1 ? *Way * FloatSum(1.0 / A.Size) : Way;
}

Distance KGPU::getDistance(const Access &A, const Access &From,
                           ScalarEvolution &SE) {
  const Optional<FloatSum> X =
      getElements(A.Place[0].getDistance(From.Place[0], SE), A);
  if (A.Place.size() > 1 && From.Place.size() > 1)
    return {X, A.Place[1].getDistance(From.Place[1], SE)};
  return {X, X ? Optional<FloatSum>(0.0) : None};
}

namespace {

/// Constant ways from one access to others.
using FlowDiamond = SmallVector<std::pair<double, double>, 8>;

} // namespace

/// None where a way is not constant.
static Optional<FlowDiamond> getWays(AccessGroup Group, ScalarEvolution &SE) {
  FlowDiamond All;
  for (const Access *A : Group.drop_front()) {
    const auto [X, Y] = getDistance(*A, *Group[0], SE);
    if (!getConstant(X) || !getConstant(Y))
      return None;
    All.push_back({*getConstant(X), *getConstant(Y)});
  }
  return All;
}

/// Whether one access of a row follows the other by more than two elements.
static bool isStrided(const FlowDiamond &Row) {
  double Before = 0;
  return all_of(Row, [&](const auto &Way) {
    return std::abs(Way.first - std::exchange(Before, Way.first)) > 2;
  });
}

/// Whether an access and the next one are neighbours of a row.
static bool hasNeighbours(AccessGroup Group, ScalarEvolution &SE) {
  for (unsigned N = 1; N < Group.size(); ++N) {
    const auto [X, Y] = getDistance(*Group[N], *Group[N - 1], SE);
    if (getConstant(X) == 1.0 && (!Y || getConstant(Y) == 0.0))
      return true;
  }
  return false;
}

/// Whether samples come in an order that fetches late what lies first: seen
/// from each of them, the others lie further and further on, but before it.
static bool isOrderReversed(AccessGroup Group, ScalarEvolution &SE) {
  SmallVector<const Access *, 8> Samples;
  copy_if(Group, std::back_inserter(Samples), [](const Access *A) {
    const unsigned Id = getIntrinsicID(*A->Inst);
    return Id == Intrinsic::kgpu_image_load ||
           Id == Intrinsic::kgpu_opencl_image_load;
  });
  bool IsReversed = false;
  for (AccessGroup Rest = Samples; Rest.size() >= 2; Rest = Rest.drop_front()) {
    SmallVector<std::pair<double, double>, 8> Known;
    bool IsColumn = true;
    for (const Access *A : Rest.drop_front()) {
      const auto [X, Y] = getDistance(*A, *Rest[0], SE);
      if (X)
        IsColumn &= getConstant(X) == 0.0 && Y;
      if ((X && !getConstant(X)) || (Y && !getConstant(Y)) || (!X && !Y))
        continue;
      Known.push_back(
          {getConstant(X).getValueOr(0), getConstant(Y).getValueOr(0)});
    }
    if (Known.empty())
      continue;
    Known.push_back({0, 0});
    if (!is_sorted(Known, [=](const auto &A, const auto &B) {
          return IsColumn ? A.second < B.second : A.first < B.first;
        }))
      return false;
    IsReversed = true;
  }
  return IsReversed;
}

void KGPU::printHints(raw_ostream &OS, AccessGroup Group, ScalarEvolution &SE) {
  const auto Print = [&](StringRef Text) {
    OS << " * Access 0 - " << Group.size() - 1 << ": " << Text << '\n';
  };
  if (const Optional<FlowDiamond> All = getWays(Group, SE);
      All && !All->empty()) {
    const auto IsBefore = [](const auto &Next, const auto &Way) {
      return Next.first < Way.first && Next.second >= Way.second;
    };
    for (unsigned N = 1; N < All->size(); ++N)
      if (IsBefore((*All)[N], (*All)[N - 1])) {
        Print("Applying Sample Instructions Reorder Optimization can improve "
              "the locality.");
        break;
      }
    if (all_of(*All, [](const auto &W) { return !W.first && W.second; }))
      Print("Switch the traverse order from Column-major to Row-major can "
            "improve the locality.");
    else if (all_of(*All, [](const auto &W) { return W.first && !W.second; }) &&
             isStrided(*All))
      Print("Large strided (stride > 2) access. Consider 1) Transposing memory "
            "acceses, and 2) Switch the tranverse order from Column-major to "
            "Row-major, to improve the locality.");
  }
  if (hasNeighbours(Group, SE))
    OS << "* Access : Has distance 1 at X dimension. Can be vectorized. \n";
  if (isOrderReversed(Group, SE))
    OS << "* Access : Has unsorted constant distance at X dimension. Can be "
          "reordered. \n";
}
