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

namespace KGPU {

/// The intrinsic that \p F, which has no body, names; null if there is none
/// with its types.
Function *findNamedIntrinsic(const Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_FOREIGN_INTRINSICNAMES_H
