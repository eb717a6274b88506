//===- IntrinsicNames.h - Functions that are names of intrinsics ----------===//
//
// A program can call some intrinsics by declaring a function with a certain
// name, such as __rcp. If it defines the function, in any of its sources, that
// definition is used instead. So these names can only be resolved when all
// inputs of a link are merged.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_FOREIGN_INTRINSICNAMES_H
#define KCLC_BUILTINS_FOREIGN_INTRINSICNAMES_H

namespace llvm {
class Function;
class FunctionType;

namespace KGPU {

/// Returns the declaration of the intrinsic with the name of \p F, or null if
/// there is none of type \p Type.
Function *findNamedIntrinsic(const Function &F, const FunctionType &Type);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_FOREIGN_INTRINSICNAMES_H
