//===- PredicatePressure.h - Conditions that wait for their branches ------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_CONDITIONS_PREDICATEPRESSURE_H
#define KCLC_CODEGEN_OPTIMIZE_CONDITIONS_PREDICATEPRESSURE_H

namespace llvm {
class MachineInstr;

namespace KGPU {

/// Whether the predicate registers last, also if the condition of \p Earlier
/// lives on for the readers of \p MI. Needs SSA form.
bool canShareCondition(const MachineInstr &Earlier, const MachineInstr &MI);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_CONDITIONS_PREDICATEPRESSURE_H
