//===- ModuleInfo.h - Language, stage and subgroup size of a module -------===//
//
// A constant global of the module contains language and stage. Nothing is
// cached: passes with access to the target machine should use its compile
// options instead.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_MODULEINFO_H
#define KCLC_CHIP_MODULEINFO_H

#include "Chip/ProgramKind.h"

namespace llvm {

struct KGPUModuleInfo {
  /// A constant vector: shader type, language and two zeros.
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

  /// Gets the number of lanes in a subgroup. Returns false if neither the chip
  /// nor the module specifies it: \p Size is then a guess.
  static bool getSubgroupSize(const Module &M, unsigned &Size);
  static void setSubgroupSize(Module &M, unsigned Size);
  /// Whether the chip determines the subgroup size of \p M, so that the
  /// module's metadata is ignored.
  static bool hasFixedSubgroupSize(const Module &M);
};

} // namespace llvm

#endif // KCLC_CHIP_MODULEINFO_H
