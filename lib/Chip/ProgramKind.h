//===- ProgramKind.h - Source language and shader stage ---------*- C++ -*-===//
//
// Kernels and shaders of the graphics languages need different passes. This
// record has the language and stage of a module, with queries for their
// families.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_PROGRAMKIND_H
#define KCLC_CHIP_PROGRAMKIND_H

#include <cstdint>

namespace llvm {
class Module;

/// Most values are versions of a graphics language; code should only query the
/// family.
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
  Shader_Tessellation = 4, ///< The language determines the stage.
  Shader_Kernel = 7,       ///< Also compute shaders of DirectX and GLEX.
  Shader_Hull = 8,
  Shader_Domain = 9,
  Shader_Compute = 12,
  Shader_None = 13
};

/// Packed, since it is a member of records without padding.
struct __attribute__((packed)) ProgramKind {
  LLVM_Language_Type Language = Language_None;
  LLVM_Shader_Type Shader = Shader_None;

  ProgramKind() = default;
  explicit ProgramKind(const Module &M);

  /// OpenCL C kernels. All other programs are shaders.
  bool isKernel() const {
    return Language == Language_OpenCL && Shader == Shader_Kernel;
  }
  /// Programs with work-groups: kernels and compute shaders.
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
  /// Programs for the newer graphics drivers, which use separate records.
  bool isNewGraphics() const { return isGLEX() || isDX11(); }
  bool isOldGraphics() const { return isDX9() || (isGL() && !isGLEX()); }
};

} // namespace llvm

#endif // KCLC_CHIP_PROGRAMKIND_H
