//===- Shapes.cpp - Patterns of the accesses to one buffer ----------------===//

#include "Analysis/AccessPatterns/Shapes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

StringRef KGPU::getName(AccessShape Shape) {
  static constexpr StringLiteral Names[] = {"Point",
                                            "Row",
                                            "Column/Stride",
                                            "Point in Loop",
                                            "Row in Loop",
                                            "Column/Stride in Loop",
                                            "Diagonal",
                                            "Row-Major Rectangle",
                                            "Column-Major Rectangle",
                                            "Multiple Accesses in Loop",
                                            "Complex"};
  return Names[unsigned(Shape)];
}

MapVector<const BasicBlock *, SmallVector<const Access *, 8>>
KGPU::groupByBlock(ArrayRef<Access> Accesses) {
  MapVector<const BasicBlock *, SmallVector<const Access *, 8>> Groups;
  for (const Access &A : Accesses)
    Groups[A.Inst->getParent()].push_back(&A);
  return Groups;
}

static bool hasCoordinate(const Access &A, unsigned Dimension) {
  return A.Coords.size() > Dimension && A.Coords[Dimension];
}

static bool allHaveCoordinate(AccessGroup Group, unsigned Dimension) {
  return all_of(Group,
                [=](const Access *A) { return hasCoordinate(*A, Dimension); });
}

static AccessShape classifySingle(const Access &A, bool InLoop,
                                  std::string &Explanation) {
  if (!hasCoordinate(A, 0)) {
    Explanation = "* Coordinate is not analyzable\n";
    return AccessShape::Complex;
  }
  const Loop *X = A.Coords[0].getLoop();
  if (A.Coords.size() == 1)
    return X || InLoop ? AccessShape::PointInLoop : AccessShape::Point;
  const Loop *Y = A.Coords[1].getLoop();
  if (!X || !Y)
    return X ? AccessShape::Row : Y ? AccessShape::Column : AccessShape::Point;
  if (X == Y)
    return AccessShape::Diagonal;
  return Y->getParentLoop() == X ? AccessShape::ColumnRectangle
                                 : AccessShape::RowRectangle;
}

static void explainUnknown(AccessGroup Group, unsigned Dimension,
                           ScalarEvolution &SE, std::string &Explanation) {
  for (const auto &A : enumerate(Group.drop_front()))
    if (!getConstant(A.value()->Coords[Dimension].getDistance(
            Group[0]->Coords[Dimension], SE)))
      Explanation +=
          (" *Access " + Twine(A.index() + 1) + ": Distance at " +
           Twine("XY"[Dimension]) + " to previous access is not computable\n")
              .str();
}

static AccessShape classify2D(AccessGroup Group, ScalarEvolution &SE) {
  const Access &First = *Group.front();
  const auto IsConstant = [&](unsigned Dimension) {
    return all_of(Group.drop_front(), [&](const Access *A) {
      return getConstant(A->Coords[Dimension].getDistance(
                 First.Coords[Dimension], SE)) == 0.0;
    });
  };
  const bool InLoopX = First.Coords[0].getLoop(),
             InLoopY = First.Coords[1].getLoop();
  if (IsConstant(0))
    return InLoopX ? AccessShape::ColumnRectangle : AccessShape::Column;
  if (IsConstant(1))
    return InLoopY ? AccessShape::RowRectangle : AccessShape::Row;
  return InLoopX || InLoopY ? AccessShape::RowRectangle : AccessShape::Diagonal;
}

static AccessShape classify1D(AccessGroup Group, ScalarEvolution &SE,
                              bool InLoop) {
  const AccessShape Default =
      InLoop ? AccessShape::PointsInLoop : AccessShape::Complex;
  // Runs of equal strides. The stride between two runs belongs to neither.
  SmallVector<std::pair<Optional<FloatSum>, unsigned>, 4> Runs(1);
  bool AllConstant = true;
  for (unsigned I = 1; I != Group.size(); ++I) {
    const Optional<FloatSum> Step =
        Group[I]->Coords[0].getDistance(Group[I - 1]->Coords[0], SE);
    if (!Step)
      return Default;
    AllConstant &= bool(Step->getConstant());
    auto &[Distance, Count] = Runs.back();
    if (!Count || Distance == Step) {
      Distance = Step;
      ++Count;
    } else
      Runs.emplace_back();
  }
  const bool Single = Runs.size() == 1;
  if (!all_of(Runs, [&](const auto &Run) {
        return Run.second && Run.first == Runs[0].first;
      }))
    return AllConstant ? AccessShape::Row : Default;
  const double Stride =
      Runs[0].first->getConstant().getValueOr(INFINITY) / Group[0]->Size;
  if (Stride == 0)
    return !Single  ? AccessShape::Column
           : InLoop ? AccessShape::PointInLoop
                    : AccessShape::Point;
  if (std::abs(Stride) <= 2)
    return !Single  ? AccessShape::RowRectangle
           : InLoop ? AccessShape::RowInLoop
                    : AccessShape::Row;
  return !Single  ? AccessShape::ColumnRectangle
         : InLoop ? AccessShape::ColumnInLoop
                  : AccessShape::Column;
}

AccessShape KGPU::findShape(AccessGroup Group, ScalarEvolution &SE,
                            const LoopInfo &LI, std::string &Explanation) {
  const bool InLoop = LI.getLoopFor(Group[0]->Inst->getParent());
  if (Group.size() == 1)
    return classifySingle(*Group.front(), InLoop, Explanation);
  const bool HaveX = allHaveCoordinate(Group, 0),
             HaveY = allHaveCoordinate(Group, 1);
  const bool AnyY =
      any_of(Group, [](const Access *A) { return hasCoordinate(*A, 1); });
  if (HaveX && HaveY) {
    explainUnknown(Group, 0, SE, Explanation);
    explainUnknown(Group, 1, SE, Explanation);
    return classify2D(Group, SE);
  }
  if (HaveX && !AnyY) {
    const AccessShape Shape = classify1D(Group, SE, InLoop);
    if (Shape == AccessShape::Complex || Shape == AccessShape::PointsInLoop)
      explainUnknown(Group, 0, SE, Explanation);
    return Shape;
  }
  for (const auto &A : enumerate(Group))
    for (const unsigned Dimension : {0, 1})
      if (!hasCoordinate(*A.value(), Dimension))
        Explanation +=
            ("* Access " + Twine(A.index()) + ": Failed to find " +
             Twine("XY"[Dimension]) + " Coordinate\n" + (Dimension ? " " : ""))
                .str();
  return InLoop ? AccessShape::PointsInLoop : AccessShape::Complex;
}
