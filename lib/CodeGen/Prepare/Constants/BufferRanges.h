//===- BufferRanges.h - Candidate ranges of constant buffers ----*- C++ -*-===//
//
// Finds the rows of constant buffers that a shader reads, as candidates for
// preloading to constant registers (BufferPreload.cpp). A load can only be
// replaced if its row has a constant index, or if the load specifies limits for
// a variable one and the producer of the shader guarantees them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERRANGES_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERRANGES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"
#include <tuple>
#include <vector>

namespace llvm {
class CallInst;
class Function;
class Module;
class Value;

namespace KGPU {

/// The hardware copies constant buffers in blocks of four rows.
constexpr unsigned WordsPerRow = 4, BytesPerRow = 4 * WordsPerRow,
                   RowsPerBlock = 4, WordsPerBlock = WordsPerRow * RowsPerBlock;

/// Identifies a constant buffer of a shader.
struct Buffer {
  /// The base of the table that contains the buffer's descriptor; NoBase if the
  /// buffer is bound to a slot.
  int Base;
  /// The slot, or the index of the descriptor in its table. If the shader
  /// computes that index, a serial number for the computed value.
  unsigned Slot;
  bool IsComputed = false;

  static constexpr int NoBase = -1;
  bool isBound() const { return Base == NoBase; }
  bool operator==(const Buffer &Other) const {
    return getKey() == Other.getKey();
  }
  bool operator<(const Buffer &Other) const {
    return getKey() < Other.getKey();
  }

private:
  std::tuple<int, bool, unsigned> getKey() const {
    return {Base, IsComputed, Slot};
  }
};

/// Consecutive rows of a buffer, with the loads that read them.
struct Range {
  Buffer From;
  unsigned Begin, End; ///< In rows.
  SmallVector<CallInst *, 4> Loads;
  uint64_t Uses; ///< Estimated number of executed uses.

  unsigned size() const { return End - Begin; }
  bool contains(const Range &Other) const {
    return From == Other.From && Begin <= Other.Begin && Other.End <= End;
  }
  void append(const Range &Other);
  void alignToBlocks();
};

/// The loads of constant buffers in \p F.
SmallVector<CallInst *, 16> getBufferLoads(Function &F);

/// Whether the index of \p Load counts words. The index of other loads counts
/// rows, and they read a row from its first word on.
bool isIndexedByWords(const CallInst &Load);

/// The row that \p Load reads, if its index is constant.
Optional<unsigned> getRow(const CallInst &Load);

class BufferRanges {
public:
  explicit BufferRanges(const Module &M);

  /// The buffer that \p Load reads, or None if it is unknown.
  Optional<Buffer> getBuffer(const CallInst &Load);

  /// The rows that have to be in constant registers to replace \p Load; None if
  /// it can't be replaced.
  Optional<Range> getRange(CallInst &Load);

  /// The ranges that \p F reads, each extended to whole blocks and with at most
  /// \p MaxRows rows.
  std::vector<Range> collect(Function &F, unsigned MaxRows);

private:
  const bool HasBases, HasLimits, MayComputeDescriptors;
  DenseMap<const Value *, unsigned> Descriptors;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERRANGES_H
