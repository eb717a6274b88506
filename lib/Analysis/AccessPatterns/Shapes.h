//===- Shapes.h - Patterns of the accesses to one buffer --------*- C++ -*-===//
//
// Classifies the accesses of a block to one buffer, for profiling tools and
// reports: by the offsets between them (Coordinates.h), and by their loops. For
// example, accesses to a one-dimensional array at equal distances of one or two
// elements are a row, and those at larger equal distances a column.
//
//===----------------------------------------------------------------------===//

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

/// The name of \p Shape in reports.
StringRef getName(AccessShape Shape);

/// The accesses of one basic block to one buffer, in program order.
using AccessGroup = ArrayRef<const Access *>;

MapVector<const BasicBlock *, SmallVector<const Access *, 8>>
groupByBlock(ArrayRef<Access> Accesses);

/// Returns the pattern of \p Group. May add lines about unknown offsets to
/// \p Explanation.
AccessShape findShape(AccessGroup Group, ScalarEvolution &SE,
                      const LoopInfo &LI, std::string &Explanation);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_ACCESSPATTERNS_SHAPES_H
