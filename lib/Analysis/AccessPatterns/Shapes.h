//===- Shapes.h - How a block walks through a buffer ------------*- C++ -*-===//

#ifndef KCLC_ANALYSIS_ACCESSPATTERNS_SHAPES_H
#define KCLC_ANALYSIS_ACCESSPATTERNS_SHAPES_H

#include "Analysis/AccessPatterns/Coordinates.h"
#include <string>

namespace llvm {
namespace KGPU {

enum class AccessShape {
  Point,
  Row,
  Column, ///< Or steps of more than two elements.
  PointInLoop,
  RowInLoop,
  ColumnInLoop,
  Diagonal,
  RowRectangle,
  ColumnRectangle,
  PointsInLoop,
  Complex
};

/// As reports call it.
StringRef getName(AccessShape Shape);

/// The accesses of one buffer in one block, in their order.
using AccessGroup = ArrayRef<const Access *>;

MapVector<const BasicBlock *, SmallVector<const Access *, 8>>
groupByBlock(ArrayRef<Access> Accesses);

/// Says in \p Explanation which accesses nobody could compare.
AccessShape findShape(AccessGroup Group, ScalarEvolution &SE,
                      const LoopInfo &LI, std::string &Explanation);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_ACCESSPATTERNS_SHAPES_H
