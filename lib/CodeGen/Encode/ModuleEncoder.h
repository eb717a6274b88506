//===- ModuleEncoder.h - Machine functions to a program object ------------===//
//
// The last pass of code generation. The machine functions have their final
// instructions in physical registers; the result is a buffer that holds all
// that a runtime needs to start the kernels.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_MODULEENCODER_H
#define KCLC_CODEGEN_ENCODE_MODULEENCODER_H

#include "llvm/ADT/StringRef.h"

namespace llvm {
class KGPUTargetMachine;
class ModulePass;

/// \p Object receives a buffer made by new char[], \p Size its bytes; both stay
/// as they are when a function has no machine code. \p DebugInfo, if any, goes
/// into the object as it is.
ModulePass *createKGPUModuleEncoder(KGPUTargetMachine &TM, StringRef DebugInfo,
                                    char *&Object, unsigned &Size,
                                    bool RecordSourceLines = false);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_MODULEENCODER_H
