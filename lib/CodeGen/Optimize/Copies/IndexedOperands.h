//===- IndexedOperands.h - Elements in the instructions that read them ----===//

#ifndef KCLC_CODEGEN_OPTIMIZE_COPIES_INDEXEDOPERANDS_H
#define KCLC_CODEGEN_OPTIMIZE_COPIES_INDEXEDOPERANDS_H

namespace llvm {
class MachineFunction;
class MachineInstr;

namespace KGPU {

/// Lets arithmetic read elements of arrays in registers at run-time places
/// itself.
bool foldIndexedOperands(MachineFunction &MF);

/// The opcode of \p User with an element for the source \p Src, as which \p
/// Form tells: a is one of registers, l one of local memory. 0 if there is
/// none.
unsigned getIndexedOpcode(const MachineInstr &User, unsigned Src, char Form);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_COPIES_INDEXEDOPERANDS_H
