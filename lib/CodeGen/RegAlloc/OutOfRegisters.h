//===- OutOfRegisters.h - Report that registers ran out ---------*- C++ -*-===//
//
// An instruction needs more registers at once than the function may use. That
// is a fault of the program or of its budget, so the request ends with an
// error.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_OUTOFREGISTERS_H
#define KCLC_CODEGEN_REGALLOC_OUTOFREGISTERS_H

namespace llvm {
class MachineFunction;
class Register;

namespace KGPU {

/// Reports that \p Reg can't be allocated, at the inline assembly that uses
/// it, if there is any. Deletes all instructions of \p MF but terminators, so
/// that the following passes get valid code.
void reportOutOfRegisters(MachineFunction &MF, Register Reg);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_OUTOFREGISTERS_H
