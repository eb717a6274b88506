//===- Vectorizers.h - Vectorisers for machine instructions -----*- C++ -*-===//

#ifndef KCLC_CODEGEN_VECTORIZE_VECTORIZERS_H
#define KCLC_CODEGEN_VECTORIZE_VECTORIZERS_H

namespace llvm {
class FunctionPass;

/// Merges loads of adjacent addresses. Needs SSA form. Adds allocation hints
/// so that the loaded registers are consecutive. It may replace single members
/// of other register tuples, which createKGPUPostSchedFixups repairs.
FunctionPass *createKGPUMemoryVectorizer();

/// Merges identical operations whose results should get consecutive registers.
/// Needs SSA form.
FunctionPass *createKGPUCombiner();

/// Merges adjacent instructions with the same operation on consecutive physical
/// registers. With \p OnlyCombined, only those whose results have a COMBINEVEC
/// marker.
FunctionPass *createKGPUPostRAVectorize(bool OnlyCombined);

} // namespace llvm

#endif // KCLC_CODEGEN_VECTORIZE_VECTORIZERS_H
