//===- RegisterCopies.h - Values read where they are (copy propagation) ---===//
//
// What a kernel finds in its first registers, or gets from a load of several
// neighbours, lies in a vector, and uniform registers are a file of their own.
// The coalescer touches neither, so selection's copies of them would stay.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_COPIES_REGISTERCOPIES_H
#define KCLC_CODEGEN_OPTIMIZE_COPIES_REGISTERCOPIES_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Lets instructions read what copies are made of, where they may.
bool foldRegisterCopies(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_COPIES_REGISTERCOPIES_H
