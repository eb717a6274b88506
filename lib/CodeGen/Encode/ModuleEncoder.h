//===- ModuleEncoder.h - Machine functions to a program object ------------===//
//
// The last pass of code generation. The machine functions have their final
// instructions in physical registers; the result is a buffer that holds all
// that a runtime needs to start the kernels.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_MODULEENCODER_H
#define KCLC_CODEGEN_ENCODE_MODULEENCODER_H

#include <string>

namespace llvm {
class KGPUTargetMachine;
class ModulePass;

/// What goes into the object besides the program.
struct KGPUObjectExtras {
  std::string DebugInfo;
  /// By which the runtime decodes what kernels print.
  std::string PrintfMetadata;
  bool SourceLines = false;
};

/// \p Object receives a buffer made by new char[], \p Size its bytes; both stay
/// as they are when a function has no machine code. Without \p Extras, which
/// have to outlive the pass, there are none.
ModulePass *createKGPUModuleEncoder(KGPUTargetMachine &TM,
                                    const KGPUObjectExtras *Extras,
                                    char *&Object, unsigned &Size);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_MODULEENCODER_H
