//===- ConstantCopies.h - Constant registers as operands --------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_COPIES_CONSTANTCOPIES_H
#define KCLC_CODEGEN_OPTIMIZE_COPIES_CONSTANTCOPIES_H

namespace llvm {
class MachineFunction;

namespace KGPU {
/// Lets instructions read constant registers instead of copies of them, where
/// their encoding can name one.
bool foldConstantCopies(MachineFunction &MF);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_COPIES_CONSTANTCOPIES_H
