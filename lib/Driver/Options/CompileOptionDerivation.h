//===- CompileOptionDerivation.h - Compile options of a module --*- C++ -*-===//
//
// Derives the options that control the code generator from the options of the
// back end, the features of the chip and the module. That happens once for each
// module, before its pipeline is selected.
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

/// Sets the remaining fields of \p Opts, which has to be initialised with
/// CompileOptions::init(). Also changes \p Options where the module requires
/// it.
void setPrePipelineCompileOptions(const Module &M, BackEndOptions &Options,
                                  KGPU::CompileOptions &Opts);

/// Whether constant buffers may be copied to constant registers.
bool mayCopyBuffers(const BackEndOptions &Options);

/// Whether half and full registers of the kernels in \p M should share their
/// storage.
bool shouldEnableSinglePoolCL(const Module &M, const BackEndOptions &Options);

} // namespace llvm

#endif // KCLC_DRIVER_OPTIONS_COMPILEOPTIONDERIVATION_H
