//===- IntrinsicNames.h - Intrinsics that programs call by name -----------===//
//
// A program that declares one of these functions, and gives it no body, means
// an intrinsic. A function of its own, in whatever source, keeps its meaning:
// the names count only when all inputs of a link are together.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_FOREIGN_INTRINSICNAMES_H
#define KCLC_BUILTINS_FOREIGN_INTRINSICNAMES_H

namespace llvm {
class Function;
class FunctionType;

namespace KGPU {

/// The intrinsic that \p F names; null if there is none of \p Type.
Function *findNamedIntrinsic(const Function &F, const FunctionType &Type);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_FOREIGN_INTRINSICNAMES_H
