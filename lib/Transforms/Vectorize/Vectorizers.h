//===- Vectorizers.h - One wide operation for several -----------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_VECTORIZE_VECTORIZERS_H
#define KCLC_TRANSFORMS_VECTORIZE_VECTORIZERS_H

namespace llvm {
class FunctionPass;

/// Joins samples of neighbouring elements of a buffer that is only read. For
/// chips whose samples return several elements.
FunctionPass *createBufferReadVectorizerPass();

/// Joins two accesses of neighbours with what is done in between, in a block.
/// Null unless `bb36-vectorizer` asks for it: vectors are taken apart again.
FunctionPass *createBBVectorize36Pass();

/// Joins accesses of neighbours in memory, in a block.
FunctionPass *createAdjacentAccessesPass();

/// Joins accesses of neighbouring elements of a buffer that the driver binds to
/// a slot: LLVM only knows those through pointers.
FunctionPass *createResourceVectorizerPass();

/// Joins two shuffles of 16-bit values by one lane number. Pays where lanes
/// exchange values through local memory: a shuffle of 32 bits costs as much.
FunctionPass *createShuffleVectorizerPass();

/// Joins samples that are weighed and added up, in halves.
FunctionPass *createWeightedSamplesPass();

/// Makes such vectors that come from memory vectors of bytes, and takes the
/// elements out of those.
FunctionPass *createPackedElementsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_VECTORIZE_VECTORIZERS_H
