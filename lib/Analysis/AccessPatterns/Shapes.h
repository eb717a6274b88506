//===- Shapes.h - Patterns of the accesses to one buffer --------*- C++ -*-===//
//
// Classifies the accesses of a block to one buffer, for profiling tools and
// reports. Several accesses to a one-dimensional array at equal distances of
// one or two elements are a row, and those at larger equal distances a column;
// in a loop, these are separate patterns. A single access can form a pattern,
// too, by the loops whose induction variables its coordinates contain
// (Coordinates.h): if X and Y belong to different loops, it covers a rectangle.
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
