//===- Matrices.h - Lower cooperative matrices ------------------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_EXPANSION_MATRICES_H
#define KCLC_TRANSFORMS_EXPANSION_MATRICES_H

namespace llvm {
class Module;
namespace KGPU {

/// Replaces multiply-adds of matrices with calls of the driver's routines, and
/// removes the annotations of matrices. Returns true if \p M changed.
bool lowerMatrices(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_MATRICES_H
