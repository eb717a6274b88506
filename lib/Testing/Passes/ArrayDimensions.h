//===- ArrayDimensions.h - Recover dimensions of flat arrays ----*- C++ -*-===//
//
// Delinearisation: splits offsets such as 16 * y + x into an index for each
// dimension, here y and x. That is only possible if x is always less than 16.
// The declared dimensions of the array don't matter.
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

/// An offset in bytes: the sum of Constant and all Parts, each multiplied by
/// its key.
struct Offset {
  std::map<uint64_t, const SCEV *> Parts;
  int64_t Constant = 0;

  /// Returns None if a factor is negative or not constant.
  static Optional<Offset> get(const SCEV *Bytes, ScalarEvolution &SE);

private:
  bool add(const SCEV *Part, uint64_t Stride, ScalarEvolution &SE);
};

/// The common dimensions of several offsets, the innermost first.
class Dimensions {
public:
  struct Dimension {
    uint64_t Stride; ///< In bytes.
    uint64_t Extent; ///< Number of elements.
  };
  /// The index in each dimension.
  using Indexes = SmallVector<const SCEV *, 4>;

  /// Returns None if an index may exceed its dimension, or if the array would
  /// be larger than \p Size bytes.
  static Optional<Dimensions> get(ArrayRef<Offset> Offsets,
                                  uint64_t ElementSize, uint64_t Size,
                                  ScalarEvolution &SE);

  unsigned size() const { return All.size(); }
  /// Returns the indexes of offset number \p Offset.
  const Indexes &getIndexes(unsigned Offset) const {
    return OffsetIndexes[Offset];
  }
  /// Returns the stride of each dimension in an array whose dimensions are in
  /// \p Order, the innermost first.
  SmallVector<uint64_t, 4> getStrides(ArrayRef<unsigned> Order) const;

private:
  bool split(const Offset &ByteOffset, ScalarEvolution &SE);

  SmallVector<Dimension, 4> All;
  SmallVector<Indexes, 8> OffsetIndexes;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TESTING_PASSES_ARRAYDIMENSIONS_H
