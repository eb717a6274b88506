//===- ShaderText.h - Shaders as assembly text ----------------------------===//
//
// Program objects can be written down, changed by hand, and made of the text
// again. A text may also describe a whole program by its declarations:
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

/// Makes a program object of a text. Returns what is wrong with it, or nothing.
/// Messages begin with \p Name.
std::string assembleShader(llvm::StringRef Name, llvm::StringRef Text,
                           std::string &Object);

/// A text that gives \p Object again. It holds the object itself, of which the
/// assembler replaces the code and what the text declares.
std::string writeShader(llvm::StringRef Object);

} // namespace model

#endif // KCLC_MODEL_SHADERTEXT_H
