//===- ModuleInfo.h - What kind of program a module holds -------*- C++ -*-===//
//
// Kernels and the shaders of the graphics languages take different roads
// through the back end. A module says what it is in a constant global that the
// front end writes; nothing is cached, so a pass that rewrites the global is
// seen at once.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_MODULEINFO_H
#define KCLC_CHIP_MODULEINFO_H

#include <cstdint>

namespace llvm {
class Module;

/// Source languages. Most values stand for one version of a graphics language
/// and are only asked about by family.
enum LLVM_Language_Type : uint32_t {
  Language_OpenCL = 7,
  Language_DXCompute = 11,
  Language_DXHull = 12,
  Language_DXDomain = 13,
  Language_OtherCompute = 14,
  Language_GLEX = 15, ///< The GL ES extension language.
  Language_None = 16
};

enum LLVM_Shader_Type : uint32_t {
  Shader_Vertex = 0,
  Shader_Pixel = 1,
  Shader_Geometry = 2,
  Shader_Tessellation = 4, ///< The language tells the stage.
  Shader_Kernel = 7,       ///< Also compute shaders of DirectX and GLEX.
  Shader_Hull = 8,
  Shader_Domain = 9,
  Shader_Compute = 12,
  Shader_None = 13
};

struct KGPUModuleInfo {
  /// The constant global: a vector of shader type, language and two zeros.
  static constexpr const char *GlobalName = "__kstr_gShaderLang";

  static LLVM_Language_Type getModuleLanguage(const Module &M);
  static LLVM_Shader_Type getModuleShaderType(const Module &M);

  static bool isModuleCLKernel(LLVM_Language_Type L, LLVM_Shader_Type S) {
    return L == Language_OpenCL && S == Shader_Kernel;
  }
  static bool isModuleGLEXShader(LLVM_Language_Type L) {
    return L == Language_GLEX;
  }
  static bool isModuleDX11Shader(LLVM_Language_Type L) {
    return (L >= 4 && L <= 6) || (L >= 8 && L <= 13);
  }

  static bool isModuleCLKernel(const Module &M) {
    return isModuleCLKernel(getModuleLanguage(M), getModuleShaderType(M));
  }
  static bool isModuleGLShader(const Module &M) {
    LLVM_Language_Type L = getModuleLanguage(M);
    return L == 1 || L == Language_GLEX;
  }
  static bool isModuleGLEXShader(const Module &M) {
    return isModuleGLEXShader(getModuleLanguage(M));
  }
  static bool isModuleDX9Shader(const Module &M) {
    LLVM_Language_Type L = getModuleLanguage(M);
    return L == 0 || L == 2 || L == 3;
  }
  static bool isModuleDX11Shader(const Module &M) {
    return isModuleDX11Shader(getModuleLanguage(M));
  }

  /// The lanes of a subgroup. False when that is only a guess because neither
  /// the chip nor the module fixes it.
  static bool getSubgroupSize(const Module &M, unsigned &Size);
};

} // namespace llvm

#endif // KCLC_CHIP_MODULEINFO_H
