//===- ProgramType.cpp - The program object's names for kinds of modules --===//

#include "CodeGen/Encode/ProgramType.h"
#include "Chip/ModuleInfo.h"

using namespace llvm;

static KGPUObjShaderType getObjShaderType(const Module &M) {
  const LLVM_Shader_Type Shader = KGPUModuleInfo::getModuleShaderType(M);
  const unsigned Language = KGPUModuleInfo::getModuleLanguage(M);
  if (KGPUModuleInfo::isModuleCLKernel(M))
    return KGPUObjShaderType::Compute;
  switch (Shader) {
  case Shader_Vertex:
    return KGPUObjShaderType::Vertex;
  case Shader_Pixel:
    return KGPUObjShaderType::Pixel;
  case Shader_Geometry:
    return KGPUObjShaderType::Geometry;
  case Shader_Tessellation:
    return Language == Language_DXHull     ? KGPUObjShaderType::Hull
           : Language == Language_DXDomain ? KGPUObjShaderType::Domain
                                           : KGPUObjShaderType::Unknown;
  case Shader_Hull:
    return KGPUObjShaderType::Hull;
  case Shader_Domain:
    return KGPUObjShaderType::Domain;
  case Shader_Compute:
    return KGPUObjShaderType::Compute2;
  case Shader_Kernel:
    return Language == Language_DXCompute || Language == Language_GLEX
               ? KGPUObjShaderType::Compute
               : KGPUObjShaderType::Unknown;
  default:
    return KGPUObjShaderType::Unknown;
  }
}

static KGPUProgramKind getProgramKind(const Module &M) {
  if (KGPUModuleInfo::isModuleCLKernel(M))
    return KGPUProgramKind::OpenCL;
  if (KGPUModuleInfo::isModuleGLEXShader(M))
    return KGPUProgramKind::GLExtended;
  if (KGPUModuleInfo::isModuleGLShader(M))
    return KGPUProgramKind::GL;
  if (KGPUModuleInfo::isModuleDX9Shader(M))
    return KGPUProgramKind::DX9;
  if (KGPUModuleInfo::isModuleDX11Shader(M))
    return KGPUProgramKind::DX11;
  return KGPUProgramKind::Other;
}

KGPUProgramType::KGPUProgramType(const Module &M)
    : Shader(getObjShaderType(M)), Kind(getProgramKind(M)) {}
