//===- ProgramType.h - Kinds of programs in program objects -----*- C++ -*-===//

#ifndef KCLC_CODEGEN_ENCODE_PROGRAMTYPE_H
#define KCLC_CODEGEN_ENCODE_PROGRAMTYPE_H

#include "Chip/ProgramKind.h"
#include "Formats/InstructionWord.h"
#include "Formats/ObjectFormat.h"

namespace llvm {

KGPUObjShaderType getObjShaderType(const ProgramKind &Program);
KGPUProgramKind getObjProgramKind(const ProgramKind &Program);
/// Whether the driver starts the shader at its first instruction, instead of
/// reading an entry point.
bool startsAtFirstInstruction(const ProgramKind &Program);
/// The instruction encoding of the current chip.
EncodingGeneration getEncodingGeneration();

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_PROGRAMTYPE_H
