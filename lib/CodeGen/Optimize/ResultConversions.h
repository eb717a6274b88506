//===- ResultConversions.h - Results in another width -----------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_RESULTCONVERSIONS_H
#define KCLC_CODEGEN_OPTIMIZE_RESULTCONVERSIONS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Instructions write the register of the conversion that alone reads their
/// result.
bool foldResultConversions(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_RESULTCONVERSIONS_H
