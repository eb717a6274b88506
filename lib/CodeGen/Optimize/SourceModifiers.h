//===- SourceModifiers.h - Signs and complements as modifiers ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_SOURCEMODIFIERS_H
#define KCLC_CODEGEN_OPTIMIZE_SOURCEMODIFIERS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Lets the readers of a negated, absolute or complemented value take the value
/// itself and change it as they read it.
bool foldSourceModifiers(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_SOURCEMODIFIERS_H
