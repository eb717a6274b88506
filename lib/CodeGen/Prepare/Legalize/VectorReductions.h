//===- VectorReductions.h - One value of all elements -----------*- C++ -*-===//

#ifndef KCLC_CODEGEN_PREPARE_LEGALIZE_VECTORREDUCTIONS_H
#define KCLC_CODEGEN_PREPARE_LEGALIZE_VECTORREDUCTIONS_H

namespace llvm {
class Function;

namespace KGPU {
/// Takes the vectors apart whose elements the optimiser joins to one value.
void expandVectorReductions(Function &F);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_LEGALIZE_VECTORREDUCTIONS_H
