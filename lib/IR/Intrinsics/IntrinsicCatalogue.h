//===- IntrinsicCatalogue.h - The rows of the intrinsic table ---*- C++ -*-===//
//
// For this folder only: declarations are built and checked from these records.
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
  EmptyPointer, ///< To the empty structure.
  MetadataType,
  // Overload slots.
  AnyInt,
  AnyFloat,
  AnyVector,
  AnyPointer,
  Same ///< The type of an earlier slot.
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
  ToSlot0 ///< Default pointers only: the pointee is the type of slot 0.
};

struct TypeEntry {
  TypeEntryKind Kind;
  /// A ScalarType, or the number of the slot.
  uint8_t Type = 0;
  /// Elements of a vector, or the pointee (ScalarType) of a slot's default.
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
  uint8_t NoCapture; ///< Bit n: parameter n, from 0.

  /// Results first, then parameters.
  ArrayRef<TypeEntry> types() const;
  bool isOverloaded() const;
};

/// The record of a GPU intrinsic; an internal error for any other identifier.
const IntrinsicRecord &getIntrinsicRecord(unsigned Id);
/// The type of an entry that is no slot.
Type *getFixedType(LLVMContext &Context, const TypeEntry &E);
/// Its name without overload suffixes.
const char *getBaseName(unsigned Id);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_INTRINSICS_INTRINSICCATALOGUE_H
