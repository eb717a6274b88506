//===- AdvanceCodeSinking.h - Code sinking: computing where it is needed --===//
//
// A value that only some paths through a function need is computed there, so
// that the others save the work. A derivative or a sample compares pixels with
// their neighbours: it moves only to where all of them still are.
//
// Sums that grow through a long block keep their addends in registers until the
// end. Each addition moves up to the number that it adds.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_ADVANCECODESINKING_H
#define KCLC_TRANSFORMS_SCALAR_ADVANCECODESINKING_H

namespace llvm {
class FunctionPass;

/// Ordinary instructions move only with \p SinkNormalInstrs: what they read
/// may take more registers on the way than their result. With
/// \p OnlyKnownShape one large pixel shader is treated, known by the size of
/// its blocks, to which this pays even in front of the unroller.
FunctionPass *createAdvanceCodeSinkingPass(bool SinkNormalInstrs,
                                           bool OnlyKnownShape);

/// The same for kernels; null unless -spread-sums asks for it.
FunctionPass *createSumSpreadingPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_ADVANCECODESINKING_H
