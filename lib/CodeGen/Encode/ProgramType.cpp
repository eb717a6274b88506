//===- ProgramType.cpp - Kinds of programs in program objects -------------===//

#include "CodeGen/Encode/ProgramType.h"
#include "Chip/TargetFeatures.h"
#include "Support/Recovery.h"

using namespace llvm;

KGPUObjShaderType llvm::getObjShaderType(const ProgramKind &Program) {
  switch (Program.Shader) {
  case Shader_Vertex:
    return KGPUObjShaderType::Vertex;
  case Shader_Pixel:
    return KGPUObjShaderType::Pixel;
  case Shader_Geometry:
    return KGPUObjShaderType::Geometry;
  case Shader_Compute:
    return KGPUObjShaderType::Compute2;
  case Shader_Kernel:
    return Program.isKernel() || Program.Language == Language_DXCompute ||
                   Program.isGLEX()
               ? KGPUObjShaderType::Compute
               : KGPUObjShaderType::Unknown;
  default:
    if (Program.isHull())
      return KGPUObjShaderType::Hull;
    return Program.isDomain() ? KGPUObjShaderType::Domain
                              : KGPUObjShaderType::Unknown;
  }
}

KGPUProgramKind llvm::getObjProgramKind(const ProgramKind &Program) {
  if (Program.isKernel())
    return KGPUProgramKind::OpenCL;
  if (Program.isGLEX())
    return KGPUProgramKind::GLExtended;
  if (Program.isGL())
    return KGPUProgramKind::GL;
  if (Program.isDX9())
    return KGPUProgramKind::DX9;
  return Program.isDX11() ? KGPUProgramKind::DX11 : KGPUProgramKind::Other;
}

bool llvm::startsAtFirstInstruction(const ProgramKind &Program) {
  return (Program.isGL() && !Program.isGLEX()) ||
         Program.Shader == Shader_Compute;
}

EncodingGeneration llvm::getEncodingGeneration() {
  if (getTargetFeatureFlag(KF_HAS_MK6_ENCODING))
    return Mk6;
  if (getTargetFeatureFlag(KF_HAS_MK5_ENCODING))
    return Mk5;
  KCLC_ASSERT(getTargetFeatureFlag(KF_HAS_MK4_ENCODING) &&
              "Unsupported architecture in encoding");
  return Mk4;
}
