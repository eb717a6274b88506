//===- ProgramKind.h - Kernel, compute shader, or which stage ---*- C++ -*-===//
//
// Kernels and the shaders of the graphics languages take different roads
// through the back end. What a module holds is read from it once; whoever has
// to know asks here.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_PROGRAMKIND_H
#define KCLC_CHIP_PROGRAMKIND_H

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

/// Packed, as records without gaps contain it.
struct __attribute__((packed)) ProgramKind {
  LLVM_Language_Type Language = Language_None;
  LLVM_Shader_Type Shader = Shader_None;

  ProgramKind() = default;
  explicit ProgramKind(const Module &M);

  /// Kernels of OpenCL C. The others are shaders.
  bool isKernel() const {
    return Language == Language_OpenCL && Shader == Shader_Kernel;
  }
  /// Whatever runs in work-groups: kernels and compute shaders.
  bool isCompute() const {
    return Shader == Shader_Kernel || Shader == Shader_Compute;
  }
  bool isComputeShader() const { return isCompute() && !isKernel(); }
  bool isPixel() const { return Shader == Shader_Pixel; }
  bool isHull() const {
    return Shader == Shader_Hull ||
           (Shader == Shader_Tessellation && Language == Language_DXHull);
  }
  bool isDomain() const {
    return Shader == Shader_Domain ||
           (Shader == Shader_Tessellation && Language == Language_DXDomain);
  }

  bool isGL() const { return Language == 1 || isGLEX(); }
  bool isGLEX() const { return Language == Language_GLEX; }
  bool isDX9() const { return Language == 0 || Language == 2 || Language == 3; }
  bool isDX11() const {
    return (Language >= 4 && Language <= 6) ||
           (Language >= 8 && Language <= 13);
  }
  /// Programs of the newer graphics drivers, which read records of their own.
  bool isNewGraphics() const { return isGLEX() || isDX11(); }
  bool isOldGraphics() const { return isDX9() || (isGL() && !isGLEX()); }
};

} // namespace llvm

#endif // KCLC_CHIP_PROGRAMKIND_H
