//===- Predication.h - Small branches become straight code ------*- C++ -*-===//
//
// Lanes of a wave that take different paths run one after the other anyway. So
// a small region needs no branch: each side runs under the condition or its
// opposite.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_POSTLATENCY_PREDICATION_H
#define KCLC_CODEGEN_LATE_POSTLATENCY_PREDICATION_H

namespace llvm {
class MachineFunction;

namespace KGPU {
/// Where the chip can and the compile options say so. Branches on conditions
/// that are the same for all lanes stay.
void predicateSmallRegions(MachineFunction &MF);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_POSTLATENCY_PREDICATION_H
