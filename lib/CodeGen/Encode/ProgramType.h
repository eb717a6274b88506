//===- ProgramType.h - The program object's names for kinds of programs ---===//

#ifndef KCLC_CODEGEN_ENCODE_PROGRAMTYPE_H
#define KCLC_CODEGEN_ENCODE_PROGRAMTYPE_H

#include "Chip/ProgramKind.h"
#include "Formats/InstructionWord.h"
#include "Formats/ObjectFormat.h"

namespace llvm {

KGPUObjShaderType getObjShaderType(const ProgramKind &Program);
KGPUProgramKind getObjProgramKind(const ProgramKind &Program);
/// Shaders whose drivers look for no entry point: the first instruction is it.
bool startsAtFirstInstruction(const ProgramKind &Program);
/// Whose encoding the current chip executes.
EncodingGeneration getEncodingGeneration();

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_PROGRAMTYPE_H
