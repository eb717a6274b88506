//===- MangleHelper.h - Library functions for instructions ------*- C++ -*-===//
//
// Instructions that the GPU does not have, such as divisions, become calls of
// library functions. Those are written in OpenCL C and overloaded, so their
// symbols carry the types of their parameters.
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
  /// What stands in symbols for a parameter: "Dv4_i" for a <4 x i32>.
  static std::string getTypeCode(const Type &T, bool IsSigned);
  /// The symbol of the function \p Name that takes the operands of \p I: for a
  /// division of two <4 x i32> and "__idiv", "_Z6__idivDv4_iS_".
  static std::string mangleInstructionToFnName(StringRef Name, bool IsSigned,
                                               const Instruction &I);
  /// With the type of the result behind it, where that is a scalar integer.
  static std::string
  mangleInstructionToFnNameWithReturnTy(StringRef Name, bool IsSigned,
                                        const Instruction &I);
};

} // namespace llvm

#endif // KCLC_IR_REWRITE_MANGLEHELPER_H
