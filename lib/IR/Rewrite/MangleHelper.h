//===- MangleHelper.h - Mangle library functions for instructions ---------===//
//
// Instructions that the GPU doesn't have, such as divisions, become calls of
// library functions. These are overloaded functions in OpenCL C, so that their
// symbols contain the types of the arguments (Itanium mangling).
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_MANGLEHELPER_H
#define KCLC_IR_REWRITE_MANGLEHELPER_H

#include "llvm/ADT/StringRef.h"
#include <string>

namespace llvm {
class Instruction;
class Type;

struct MangleHelper {
  /// Returns the code of an argument type: "Dv4_i" for <4 x i32>.
  static std::string getTypeCode(const Type &T, bool IsSigned);
  /// Returns the symbol of the function \p Name for the operands of \p I: for
  /// "__idiv" and two <4 x i32>, "_Z6__idivDv4_iS_".
  static std::string mangleInstructionToFnName(StringRef Name, bool IsSigned,
                                               const Instruction &I);
  /// The same, followed by the result type if that is a scalar integer.
  static std::string
  mangleInstructionToFnNameWithReturnTy(StringRef Name, bool IsSigned,
                                        const Instruction &I);
};

} // namespace llvm

#endif // KCLC_IR_REWRITE_MANGLEHELPER_H
