//===- Hints.cpp - Hints to improve memory locality -----------------------===//

#include "Analysis/AccessPatterns/Hints.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

Optional<FloatSum> KGPU::convertToElements(const Optional<FloatSum> &Offset,
                                           const Access &A) {
  return Offset && A.Coords.size() == 1 ? *Offset * FloatSum(1.0 / A.Size)
                                        : Offset;
}

Distance KGPU::getDistance(const Access &A, const Access &From,
                           ScalarEvolution &SE) {
  const Optional<FloatSum> X =
      convertToElements(A.Coords[0].getDistance(From.Coords[0], SE), A);
  if (A.Coords.size() > 1 && From.Coords.size() > 1)
    return {X, A.Coords[1].getDistance(From.Coords[1], SE)};
  return {X, X ? Optional<FloatSum>(0.0) : None};
}

namespace {

/// Constant offsets of the other accesses of a group from the first one.
using ConstantOffsets = SmallVector<std::pair<double, double>, 8>;

} // namespace

/// Returns None if an offset isn't constant.
static Optional<ConstantOffsets> getConstantOffsets(AccessGroup Group,
                                                    ScalarEvolution &SE) {
  ConstantOffsets All;
  for (const Access *A : Group.drop_front()) {
    const auto [X, Y] = getDistance(*A, *Group[0], SE);
    if (!getConstant(X) || !getConstant(Y))
      return None;
    All.push_back({*getConstant(X), *getConstant(Y)});
  }
  return All;
}

/// Whether all accesses have the X of the first one, but not its Y, which may
/// be unknown.
static bool isColumn(AccessGroup Group, ScalarEvolution &SE) {
  return Group.size() > 1 && all_of(Group.drop_front(), [&](const Access *A) {
           const auto [X, Y] = getDistance(*A, *Group[0], SE);
           return getConstant(X) == 0.0 && getConstant(Y) != 0.0;
         });
}

/// Whether consecutive accesses are more than two elements apart.
static bool isStrided(const ConstantOffsets &Row) {
  double Before = 0;
  return all_of(Row, [&](const auto &Offset) {
    return std::abs(Offset.first - std::exchange(Before, Offset.first)) > 2;
  });
}

/// Whether an access is at the element after the previous access.
static bool hasAdjacentAccesses(AccessGroup Group, ScalarEvolution &SE) {
  for (unsigned N = 1; N < Group.size(); ++N) {
    const auto [X, Y] = getDistance(*Group[N], *Group[N - 1], SE);
    if (getConstant(X) == 1.0 && (!Y || getConstant(Y) == 0.0))
      return true;
  }
  return false;
}

/// Whether each sample has a higher address than all following ones, and these
/// are in ascending order. So only two different addresses can match.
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
  if (const Optional<ConstantOffsets> All = getConstantOffsets(Group, SE);
      All && !All->empty()) {
    const auto IsBefore = [](const auto &Next, const auto &Offset) {
      return Next.first < Offset.first && Next.second >= Offset.second;
    };
    for (unsigned N = 1; N < All->size(); ++N)
      if (IsBefore((*All)[N], (*All)[N - 1])) {
        Print("Applying Sample Instructions Reorder Optimization can improve "
              "the locality.");
        break;
      }
    if (all_of(*All, [](const auto &W) { return W.first && !W.second; }) &&
        isStrided(*All))
      Print("Large strided (stride > 2) access. Consider 1) Transposing memory "
            "acceses, and 2) Switch the tranverse order from Column-major to "
            "Row-major, to improve the locality.");
  }
  if (isColumn(Group, SE))
    Print("Switch the traverse order from Column-major to Row-major can "
          "improve the locality.");
  if (hasAdjacentAccesses(Group, SE))
    OS << "* Access : Has distance 1 at X dimension. Can be vectorized. \n";
  if (isOrderReversed(Group, SE))
    OS << "* Access : Has unsorted constant distance at X dimension. Can be "
          "reordered. \n";
}
