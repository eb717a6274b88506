//===- ModuleInfo.h - What a module says about itself -----------*- C++ -*-===//
//
// A module says what it holds in a constant global that the front end writes.
// Nothing is cached, so a pass that rewrites the global is seen at once. Passes
// with a target machine find the answer in its compile options.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_MODULEINFO_H
#define KCLC_CHIP_MODULEINFO_H

#include "Chip/ProgramKind.h"

namespace llvm {

struct KGPUModuleInfo {
  /// The constant global: a vector of shader type, language and two zeros.
  static constexpr const char *GlobalName = "__kstr_gShaderLang";

  static LLVM_Language_Type getModuleLanguage(const Module &M);
  static LLVM_Shader_Type getModuleShaderType(const Module &M);

  static bool isModuleCLKernel(const Module &M) {
    return ProgramKind(M).isKernel();
  }
  static bool isModuleGLShader(const Module &M) {
    return ProgramKind(M).isGL();
  }
  static bool isModuleDX11Shader(const Module &M) {
    return ProgramKind(M).isDX11();
  }

  /// The lanes of a subgroup. False when that is only a guess because neither
  /// the chip nor the module fixes it.
  static bool getSubgroupSize(const Module &M, unsigned &Size);
  static void setSubgroupSize(Module &M, unsigned Size);
  /// Whether the chip has only one size for \p M, whatever the module says.
  static bool hasFixedSubgroupSize(const Module &M);
};

} // namespace llvm

#endif // KCLC_CHIP_MODULEINFO_H
