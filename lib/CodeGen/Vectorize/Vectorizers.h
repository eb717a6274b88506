//===- Vectorizers.h - Join instructions on neighbouring registers --------===//

#ifndef KCLC_CODEGEN_VECTORIZE_VECTORIZERS_H
#define KCLC_CODEGEN_VECTORIZE_VECTORIZERS_H

namespace llvm {
class FunctionPass;

/// Joins loads of neighbours in memory. Needs SSA form; leaves vectors that are
/// tied by their hints, and may tear others apart.
FunctionPass *createKGPUMemoryVectorizer();

/// Joins operations whose results want neighbouring registers. Needs SSA form.
FunctionPass *createKGPUCombiner();

/// Joins instructions that stand together and do the same on registers in a
/// row. With \p OnlyCombined only those whose results selection wants there.
FunctionPass *createKGPUPostRAVectorize(bool OnlyCombined);

} // namespace llvm

#endif // KCLC_CODEGEN_VECTORIZE_VECTORIZERS_H
