//===- ProgramType.h - The program object's names for kinds of modules ----===//

#ifndef KCLC_CODEGEN_ENCODE_PROGRAMTYPE_H
#define KCLC_CODEGEN_ENCODE_PROGRAMTYPE_H

#include "Formats/ObjectFormat.h"

namespace llvm {
class Module;

struct KGPUProgramType {
  KGPUObjShaderType Shader;
  KGPUProgramKind Kind;

  explicit KGPUProgramType(const Module &M);

  bool isOpenCL() const { return Kind == KGPUProgramKind::OpenCL; }
  bool isPixel() const { return Shader == KGPUObjShaderType::Pixel; }
  bool isCompute() const {
    return Shader == KGPUObjShaderType::Compute ||
           Shader == KGPUObjShaderType::Compute2;
  }
  /// Programs of the newer graphics drivers, which read sections of their own.
  bool isNewGraphics() const {
    return Kind == KGPUProgramKind::DX11 || Kind == KGPUProgramKind::GLExtended;
  }
};

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_PROGRAMTYPE_H
