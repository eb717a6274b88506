//===- QuadOrder.h - Work-items in squares ----------------------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_EXPANSION_QUADORDER_H
#define KCLC_TRANSFORMS_EXPANSION_QUADORDER_H

namespace llvm {
class Function;
namespace KGPU {

/// Gives each four lanes a square of work-items if the shader's module asks for
/// it, before anything asks for the lanes' own order.
bool orderInSquares(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_QUADORDER_H
