//===- ModuleEncoder.h - Encode a module as a program object ----*- C++ -*-===//
//
// The last pass of code generation. Encodes the machine instructions of all
// functions, and writes them into a program object, together with the metadata
// that a runtime or driver needs to start the program. Before that, it computes
// the stack size of each function of an OpenCL program, and selects a common
// stack pointer if the module has functions besides kernels.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_MODULEENCODER_H
#define KCLC_CODEGEN_ENCODE_MODULEENCODER_H

#include <string>

namespace llvm {
class KGPUTargetMachine;
class ModulePass;

/// The contents of optional sections.
struct KGPUObjectExtras {
  std::string DebugInfo;
  /// For the runtime to decode the output of printf.
  std::string PrintfMetadata;
  bool SourceLines = false;
};

/// Sets \p Object to a buffer from new char[], and \p Size to its size in
/// bytes. Both keep their values if there are errors before the encoding. After
/// errors during it, they describe an object that can't be used. \p Extras may
/// be null; otherwise it has to outlive the pass.
ModulePass *createKGPUModuleEncoder(KGPUTargetMachine &TM,
                                    const KGPUObjectExtras *Extras,
                                    char *&Object, unsigned &Size);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_MODULEENCODER_H
