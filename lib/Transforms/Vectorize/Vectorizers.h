//===- Vectorizers.h - Merge operations into wider ones ---------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_VECTORIZE_VECTORIZERS_H
#define KCLC_TRANSFORMS_VECTORIZE_VECTORIZERS_H

namespace llvm {
class FunctionPass;

/// Merges samples of adjacent elements of a read-only buffer. For chips whose
/// samples return several elements.
FunctionPass *createBufferReadVectorizerPass();

/// Basic-block vectorisation: merges pairs of adjacent accesses with the
/// arithmetic between them. Returns null unless `bb36-vectorizer` is set, since
/// instruction selection scalarises vectors.
FunctionPass *createBBVectorize36Pass();

/// Has to run before adjacent accesses are merged.
FunctionPass *createBlockAliasChecksPass();

/// Merges adjacent loads and stores in a block.
FunctionPass *createAdjacentAccessesPass();

/// Merges accesses to adjacent elements of a buffer that the driver binds to a
/// slot. LLVM's passes only handle accesses by pointer.
FunctionPass *createResourceVectorizerPass();

/// Merges two shuffles of 16-bit values with the same lane index. Profitable
/// where lanes exchange values through local memory: a 32-bit shuffle costs as
/// much.
FunctionPass *createShuffleVectorizerPass();

/// Merges two weighted samples of a sum in half precision.
FunctionPass *createWeightedSamplesPass();

/// Loads vectors with elements smaller than a byte as vectors of bytes, and
/// extracts the elements from these.
FunctionPass *createPackedElementsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_VECTORIZE_VECTORIZERS_H
