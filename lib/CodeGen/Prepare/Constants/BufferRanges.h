//===- BufferRanges.h - What shaders read of constant buffers ---*- C++ -*-===//
//
// Loads from constant buffers, sorted by buffer and row: the ranges that
// constant registers could hold instead.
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

/// The hardware copies whole blocks.
constexpr unsigned WordsPerRow = 4, BytesPerRow = 4 * WordsPerRow,
                   RowsPerBlock = 4, WordsPerBlock = WordsPerRow * RowsPerBlock;

/// How a shader names a constant buffer.
struct Buffer {
  int Base; ///< of a table of descriptors, or NoBase
  /// Or the descriptor's number among those that the shader computes.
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

/// Rows that belong together, with the loads that read them.
struct Range {
  Buffer From;
  unsigned Begin, End; ///< in rows
  SmallVector<CallInst *, 4> Loads;
  uint64_t Uses;

  unsigned size() const { return End - Begin; }
  bool contains(const Range &Other) const {
    return From == Other.From && Begin <= Other.Begin && Other.End <= End;
  }
  void append(const Range &Other);
  void alignToBlocks();
};

SmallVector<CallInst *, 16> getBufferLoads(Function &F);

/// Most loads count rows, and start with the first word of one.
bool countsWords(const CallInst &Load);

/// The row in which \p Load reads, if its index is known.
Optional<unsigned> getRow(const CallInst &Load);

class BufferRanges {
public:
  explicit BufferRanges(const Module &M);

  /// None for a buffer that is only known when the shader runs, and has no
  /// descriptor.
  Optional<Buffer> getBuffer(const CallInst &Load);

  /// The rows that constant registers could hold for \p Load.
  Optional<Range> get(CallInst &Load);

  /// Whole blocks that \p F reads, each no larger than \p Room rows.
  std::vector<Range> collect(Function &F, unsigned Room);

private:
  const bool HasBases, HasLimits, MayComputeDescriptors;
  DenseMap<const Value *, unsigned> Descriptors;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_BUFFERRANGES_H
