//===- QuadOrder.h - Arrange the lanes of shaders in quads ------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_EXPANSION_QUADORDER_H
#define KCLC_TRANSFORMS_EXPANSION_QUADORDER_H

namespace llvm {
class Function;
namespace KGPU {

/// Assigns a quad of work-items to every four consecutive lanes, if the module
/// requires that. Replaces queries of local IDs, so that it has to run before
/// lowerings that insert queries for the order of the hardware.
bool arrangeInQuads(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_QUADORDER_H
