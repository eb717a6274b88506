//===- EqualVectors.h - Registers in a row that are there already ---------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_COPIES_EQUALVECTORS_H
#define KCLC_CODEGEN_OPTIMIZE_COPIES_EQUALVECTORS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Lets accesses share the copies that bring their operands into a row. Needs
/// SSA form.
bool shareEqualVectors(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_COPIES_EQUALVECTORS_H
