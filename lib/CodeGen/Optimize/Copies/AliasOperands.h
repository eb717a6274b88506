//===- AliasOperands.h - Literals among texture operands --------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_COPIES_ALIASOPERANDS_H
#define KCLC_CODEGEN_OPTIMIZE_COPIES_ALIASOPERANDS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Lets texture and memory instructions of shaders read literals by an alias
/// instead of registers that hold them.
bool foldAliasOperands(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_COPIES_ALIASOPERANDS_H
