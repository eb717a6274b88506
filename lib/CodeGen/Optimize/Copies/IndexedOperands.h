//===- IndexedOperands.h - Fold array elements into arithmetic --*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_COPIES_INDEXEDOPERANDS_H
#define KCLC_CODEGEN_OPTIMIZE_COPIES_INDEXEDOPERANDS_H

namespace llvm {
class MachineFunction;
class MachineInstr;

namespace KGPU {

/// Folds moves of dynamically indexed array elements into the arithmetic that
/// uses them.
bool foldIndexedOperands(MachineFunction &MF);

/// Returns the opcode of \p User whose source \p Src is indexed by the
/// address register, or 0 if there is none. \p Form is 'a' for an array in
/// registers. LocalOperands.cpp passes 'l', for an array in local memory.
unsigned getIndexedOpcode(const MachineInstr &User, unsigned Src, char Form);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_COPIES_INDEXEDOPERANDS_H
