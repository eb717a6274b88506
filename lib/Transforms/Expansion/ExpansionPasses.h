//===- ExpansionPasses.h - Passes that expand unsupported operations ------===//

#ifndef KCLC_TRANSFORMS_EXPANSION_EXPANSIONPASSES_H
#define KCLC_TRANSFORMS_EXPANSION_EXPANSIONPASSES_H

namespace llvm {
class FunctionPass;
class ModulePass;

/// Lowers texture samples that request feedback: they set bits in memory for
/// the parts of the texture that they need. Has to run before DCE, since these
/// samples have no used result.
FunctionPass *createSampleFeedbackPass();

/// Lowers double-precision values to integers, and operations on them to calls
/// of the built-in library.
ModulePass *createSoftFloat64ConversionPass();

/// Expands calls of integer intrinsics for types that have no instruction, and
/// dot products that the chip doesn't support.
FunctionPass *createIntegerExpansionPass();

/// Expands memcpy, memmove and memset to loops, except for short constant
/// lengths.
FunctionPass *createMemoryLoopsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_EXPANSIONPASSES_H
