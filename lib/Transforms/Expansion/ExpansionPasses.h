//===- ExpansionPasses.h - What becomes simpler operations ------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_EXPANSION_EXPANSIONPASSES_H
#define KCLC_TRANSFORMS_EXPANSION_EXPANSIONPASSES_H

namespace llvm {
class ModulePass;

/// Turns numbers of double precision into the integers of their bits, and what
/// is done to them into calls of the built-in library.
ModulePass *createSoftFloat64ConversionPass();

} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_EXPANSIONPASSES_H
