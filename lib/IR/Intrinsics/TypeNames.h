//===- TypeNames.h - Short names of IR types --------------------*- C++ -*-===//
//
// The names that follow an overloaded intrinsic's name: "v4f32", "p1i8". Other
// parts of the compiler hold whole declaration names as data, so the form is
// fixed.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_INTRINSICS_TYPENAMES_H
#define KCLC_IR_INTRINSICS_TYPENAMES_H

#include <string>

namespace llvm {
class Type;

namespace KGPU {

/// "i32", "f16", "v4f32"; "ptr" for every pointer. An array has the name of its
/// elements. Structures and what else has no value type give "ch".
std::string getValueTypeName(const Type &T);

/// As getValueTypeName, but a pointer shows address space and pointee: "p1i8".
std::string getOverloadSuffix(const Type &T);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_INTRINSICS_TYPENAMES_H
