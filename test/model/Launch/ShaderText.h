//===- ShaderText.h - Assembly text of shaders ----------------------------===//
//
// Prints program objects as text, which can be edited and assembled again. A
// text can also describe a complete program by declarations:
//
//   dcl_archtype Lx6;
//   dcl_sm CS;
//   dcl_cs_threadgrouplocalx 64;
//   dcl_symbol dst, [1], c0.x, uint32, uniform;
//   ...
//   end;
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_SHADERTEXT_H
#define KCLC_MODEL_SHADERTEXT_H

#include "llvm/ADT/StringRef.h"
#include <string>

namespace model {

/// Assembles a text to a program object. Returns error messages, which begin
/// with \p Name, or an empty string.
std::string assembleShader(llvm::StringRef Name, llvm::StringRef Text,
                           std::string &Object);

/// Prints \p Object as text. The text contains the encoded object without its
/// code; when assembled, the declarations override its records.
std::string writeShader(llvm::StringRef Object);

} // namespace model

#endif // KCLC_MODEL_SHADERTEXT_H
