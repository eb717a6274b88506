//===- PassedInputs.h - Outputs that are inputs as they came ----*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_COPIES_PASSEDINPUTS_H
#define KCLC_CODEGEN_OPTIMIZE_COPIES_PASSEDINPUTS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// An input that a shader only passes on keeps its registers as an output.
/// Where disable-inout-overlap asks for it, this gives the output others.
bool separatePassedInputs(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_COPIES_PASSEDINPUTS_H
