//===- Matrices.h - Matrices that the lanes of a wave share -----*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_EXPANSION_MATRICES_H
#define KCLC_TRANSFORMS_EXPANSION_MATRICES_H

namespace llvm {
class Module;
namespace KGPU {

/// Leaves vectors of them, and calls of the routines that multiply.
bool lowerMatrices(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_MATRICES_H
