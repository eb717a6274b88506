//===- CompileOptionDerivation.h - Options to compile options ---*- C++ -*-===//
//
// What the code generator does is decided once per module, from the back-end
// options, the chip and the module itself.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DRIVER_OPTIONS_COMPILEOPTIONDERIVATION_H
#define KCLC_DRIVER_OPTIONS_COMPILEOPTIONDERIVATION_H

#include "Driver/Options/BackEndOptions.h"

namespace llvm {
class Module;
namespace KGPU {
struct CompileOptions;
}

/// \p Opts holds what the module and the named options gave it. Some options
/// are changed by the module, and stay changed.
void setPrePipelineCompileOptions(const Module &M, BackEndOptions &Options,
                                  KGPU::CompileOptions &Opts);

/// Whether constant buffers may be copied into constant registers.
bool mayCopyBuffers(const BackEndOptions &Options);

/// Whether half and full registers should share their storage.
bool shouldEnableSinglePoolCL(const Module &M, const BackEndOptions &Options);

} // namespace llvm

#endif // KCLC_DRIVER_OPTIONS_COMPILEOPTIONDERIVATION_H
