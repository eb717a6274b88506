//===- OutOfRegisters.h - Programs that need too many registers -*- C++ -*-===//
//
// Some instruction wants more registers at once than the function may use. That
// is the program's fault, or that of its budget: the request ends with a result
// that says so.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_OUTOFREGISTERS_H
#define KCLC_CODEGEN_REGALLOC_OUTOFREGISTERS_H

namespace llvm {
class LiveIntervals;
class MachineFunction;
class Register;

namespace KGPU {

/// Refuses the program since \p Wanted finds no place, with an error at the
/// assembly that names it, if any does. Takes all out of \p MF but its flow, so
/// that the passes that follow find sound code. \p Intervals may be null.
void reportOutOfRegisters(MachineFunction &MF, Register Wanted,
                          LiveIntervals *Intervals);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_OUTOFREGISTERS_H
