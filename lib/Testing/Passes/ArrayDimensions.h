//===- ArrayDimensions.h - The dimensions of a flat array -------*- C++ -*-===//
//
// An array of rows is one row of elements in memory, and its index a sum such
// as 16 * y + x. Where x never reaches 16, each part is a digit: the dimensions
// show again, whatever the program has declared.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TESTING_PASSES_ARRAYDIMENSIONS_H
#define KCLC_TESTING_PASSES_ARRAYDIMENSIONS_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"
#include <map>

namespace llvm {
class SCEV;
class ScalarEvolution;

namespace KGPU {

/// A place in memory as parts that count in steps of so many bytes.
struct Offset {
  std::map<uint64_t, const SCEV *> Parts;
  int64_t Constant = 0;

  /// None where a part counts down, or in steps that are not constant.
  static Optional<Offset> get(const SCEV *Bytes, ScalarEvolution &SE);

private:
  bool add(const SCEV *Part, uint64_t Step, ScalarEvolution &SE);
};

/// The dimensions that several offsets have in common, the innermost first.
class Dimensions {
public:
  struct Dimension {
    uint64_t Step;   ///< Bytes from one element to the next.
    uint64_t Extent; ///< Elements.
  };
  /// One number for each dimension.
  using Digits = SmallVector<const SCEV *, 4>;

  /// None unless all digits stay within their dimensions, and all elements
  /// within \p Size bytes.
  static Optional<Dimensions> get(ArrayRef<Offset> Offsets,
                                  uint64_t ElementSize, uint64_t Size,
                                  ScalarEvolution &SE);

  unsigned size() const { return All.size(); }
  /// Those of the offset with this number.
  const Digits &getDigits(unsigned Offset) const { return Places[Offset]; }
  /// How far elements of each dimension are apart when these dimensions follow
  /// each other in \p Order.
  SmallVector<uint64_t, 4> getSteps(ArrayRef<unsigned> Order) const;

private:
  bool split(const Offset &Place, ScalarEvolution &SE);

  SmallVector<Dimension, 4> All;
  SmallVector<Digits, 8> Places;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TESTING_PASSES_ARRAYDIMENSIONS_H
