//===- LabelAddresses.h - Numbers for labels that have addresses *- C++ -*-===//
//
// Programs may take the address of a label and jump to it later. The GPU knows
// no addresses of code, so that each label of a function gets a number instead.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_KERNELS_LABELADDRESSES_H
#define KCLC_FRONTEND_KERNELS_LABELADDRESSES_H

namespace llvm {
class Module;

namespace KGPU {
/// Makes a switch of each jump to an address.
void numberLabels(Module &M);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_FRONTEND_KERNELS_LABELADDRESSES_H
