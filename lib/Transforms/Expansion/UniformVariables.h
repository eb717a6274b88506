//===- UniformVariables.h - Variables that the lanes of a wave share ------===//

#ifndef KCLC_TRANSFORMS_EXPANSION_UNIFORMVARIABLES_H
#define KCLC_TRANSFORMS_EXPANSION_UNIFORMVARIABLES_H

namespace llvm {
class Module;

namespace KGPU {
/// Gives the variables in uniform registers to selection, which knows them as
/// registers that each function asks for.
bool lowerUniformVariables(Module &M);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_EXPANSION_UNIFORMVARIABLES_H
