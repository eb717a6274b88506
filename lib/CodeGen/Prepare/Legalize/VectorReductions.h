//===- VectorReductions.h - Expand vector reductions ------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_PREPARE_LEGALIZE_VECTORREDUCTIONS_H
#define KCLC_CODEGEN_PREPARE_LEGALIZE_VECTORREDUCTIONS_H

namespace llvm {
class Function;

namespace KGPU {
/// Expands `llvm.vector.reduce` intrinsics to operations on scalars: as a
/// balanced tree or, where floating-point arithmetic can't be reassociated, in
/// order.
void expandVectorReductions(Function &F);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_LEGALIZE_VECTORREDUCTIONS_H
