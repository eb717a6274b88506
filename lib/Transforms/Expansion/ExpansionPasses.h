//===- ExpansionPasses.h - What becomes simpler operations ------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_EXPANSION_EXPANSIONPASSES_H
#define KCLC_TRANSFORMS_EXPANSION_EXPANSIONPASSES_H

namespace llvm {
class FunctionPass;
class ModulePass;

/// Lets samples that ask for it note in memory which parts of a texture they
/// touch. They return nothing else: whatever removes unread results has to run
/// behind it.
FunctionPass *createSampleFeedbackPass();

/// Turns numbers of double precision into the integers of their bits, and what
/// is done to them into calls of the built-in library.
ModulePass *createSoftFloat64ConversionPass();

/// Selection knows bit fields of words, sub-group arithmetic of 16 bits and
/// more, and dot products as far as the chip computes them. This pass makes
/// the others out of them.
FunctionPass *createIntegerExpansionPass();

/// Leaves short copies and fills of known length to selection.
FunctionPass *createMemoryLoopsPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_EXPANSIONPASSES_H
