//===- ConstantStores.h - Results of preambles together ---------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_CONSTANTSTORES_H
#define KCLC_CODEGEN_OPTIMIZE_CONSTANTSTORES_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Stores up to four results of a preamble at once.
bool packConstantStores(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_CONSTANTSTORES_H
