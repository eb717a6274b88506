//===- Shapes.h - Patterns of the accesses to one buffer --------*- C++ -*-===//

#ifndef KCLC_ANALYSIS_ACCESSPATTERNS_SHAPES_H
#define KCLC_ANALYSIS_ACCESSPATTERNS_SHAPES_H

#include "Analysis/AccessPatterns/Coordinates.h"
#include <string>

namespace llvm {
namespace KGPU {

enum class AccessShape {
  Point,
  Row,
  Column, ///< Also a row with a stride of more than two elements.
  PointInLoop,
  RowInLoop,
  ColumnInLoop,
  Diagonal,
  RowRectangle,
  ColumnRectangle,
  PointsInLoop,
  Complex
};

/// The name in reports.
StringRef getName(AccessShape Shape);

/// The accesses of one block to one buffer, in program order.
using AccessGroup = ArrayRef<const Access *>;

MapVector<const BasicBlock *, SmallVector<const Access *, 8>>
groupByBlock(ArrayRef<Access> Accesses);

/// Classifies \p Group. Adds the accesses that can't be compared to \p
/// Explanation.
AccessShape findShape(AccessGroup Group, ScalarEvolution &SE,
                      const LoopInfo &LI, std::string &Explanation);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_ACCESSPATTERNS_SHAPES_H
