//===- TypeNames.h - Mangled names of IR types ------------------*- C++ -*-===//
//
// The overload suffixes in the names of intrinsics, such as "v4f32" and "p1i8".
// Stored modules contain these names, so the format must not change.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_INTRINSICS_TYPENAMES_H
#define KCLC_IR_INTRINSICS_TYPENAMES_H

#include <string>

namespace llvm {
class Type;

namespace KGPU {

/// Returns "i32", "f16" or "v4f32", and "ptr" for every pointer. Arrays have
/// the name of their element type. Structures and all other types are "ch".
std::string getValueTypeName(const Type &T);

/// The same, except that pointers include address space and pointee: "p1i8".
std::string getOverloadSuffix(const Type &T);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_INTRINSICS_TYPENAMES_H
