//===- IntrinsicCatalogue.h - Rows of the intrinsic table -------*- C++ -*-===//
//
// Describes the signature and attributes of each GPU intrinsic. Only for this
// folder, which creates and verifies declarations from these records.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_INTRINSICS_INTRINSICCATALOGUE_H
#define KCLC_IR_INTRINSICS_INTRINSICCATALOGUE_H

#include "llvm/ADT/ArrayRef.h"
#include <cstdint>

namespace llvm {
class LLVMContext;
class Type;

namespace KGPU {

enum TypeEntryKind : uint8_t {
  // Fixed types.
  Scalar,
  Vector,
  Pointer,
  EmptyPointer, ///< To an empty structure.
  MetadataType,
  // Overload slots.
  AnyInt,
  AnyFloat,
  AnyVector,
  AnyPointer,
  Same ///< The type of an earlier overload slot.
};

enum ScalarType : uint8_t {
  NoScalar,
  I1,
  I8,
  I16,
  I32,
  I64,
  F16,
  F32,
  F64,
  ToSlot0 ///< The type of slot 0, only as the pointee of a default type.
};

struct TypeEntry {
  TypeEntryKind Kind;
  /// A ScalarType, or the index of an overload slot.
  uint8_t Type = 0;
  /// The number of vector elements, or the pointee (ScalarType) of the default
  /// type of a slot.
  uint8_t Extra = 0;

  bool isSlot() const { return Kind >= AnyInt && Kind <= AnyPointer; }
};

enum class MemoryEffect : uint8_t {
  None,
  ReadArguments,
  Arguments,
  Read,
  Write,
  Any
};

enum IntrinsicFact : uint16_t {
  Convergent = 1,
  Unwinds = 2,
  Deletable = 4,
  DependsOnLanes = 8,
  Atomic = 16,
  Elementwise = 32,
  Speculatable = 64,
  Shared = 128,
  Returns = 256,
  DependsOnWaveSize = 512
};

struct IntrinsicRecord {
  uint16_t FirstType;
  uint8_t NumResults, NumParameters;
  bool IsVarArg;
  MemoryEffect Memory;
  uint16_t Facts;
  uint8_t
      NoCapture; ///< Bit n is set if parameter n has the attribute nocapture.

  /// Results first, then parameters.
  ArrayRef<TypeEntry> types() const;
  bool isOverloaded() const;
};

/// Returns the record of a GPU intrinsic. \p Id must not be any other function.
const IntrinsicRecord &getIntrinsicRecord(unsigned Id);
/// Returns the type of an entry that isn't an overload slot.
Type *getFixedType(LLVMContext &Context, const TypeEntry &E);
/// Returns the name without overload suffixes.
const char *getBaseName(unsigned Id);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_INTRINSICS_INTRINSICCATALOGUE_H
