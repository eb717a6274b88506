//===- AddressRegister.h - Fewer moves to the address register --*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ADDRESSREGISTER_H
#define KCLC_CODEGEN_OPTIMIZE_ADDRESSREGISTER_H

namespace llvm {
class MachineFunction;

namespace KGPU {
/// Removes moves of an index into an address register that has it already:
/// accesses to neighbours each bring their own. Lets arithmetic read elements
/// of arrays in registers itself.
bool keepAddressRegister(MachineFunction &MF);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ADDRESSREGISTER_H
