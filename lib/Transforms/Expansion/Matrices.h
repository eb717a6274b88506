//===- Matrices.h - Lower cooperative matrices ------------------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_EXPANSION_MATRICES_H
#define KCLC_TRANSFORMS_EXPANSION_MATRICES_H

namespace llvm {
class Module;
namespace KGPU {

/// Lowers matrices to vectors, and multiply-adds to calls of the driver's
/// routines.
bool lowerMatrices(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_MATRICES_H
