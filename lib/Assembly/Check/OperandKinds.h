//===- OperandKinds.h - Checked operands of an instruction ------*- C++ -*-===//
//
// The checks classify the parsed operands as these types; the functions in
// Assembly/Encode turn registers and immediates into bits of the instruction
// word.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ASSEMBLY_CHECK_OPERANDKINDS_H
#define KCLC_ASSEMBLY_CHECK_OPERANDKINDS_H

#include "Assembly/Diagnostics.h"
#include "llvm/ADT/Optional.h"

namespace llvm {
namespace KGPU {
namespace Asm {

enum class RegisterType : uint8_t {
  Gpr,
  UniformGpr,
  Constant,
  Predicate,
  UniformPredicate,
  Dummy,
  PCReg,
  MBReg,
  Address,
  LMBroadcast,
  RenderTarget,
  CycleCounter
};

enum class MemoryType : uint8_t { Local, Global, Private, Constant, Generic };

enum class Precision : uint8_t { Full, Half, None };

/// The only destination that some moves accept (Attr::To).
enum class MoveTarget : uint8_t { Uniform, PCReg, Dummy, A0, A1 };

enum class LDSTDataType : uint8_t {
  F16,
  F32,
  U16,
  U32,
  S16,
  S32,
  U8,
  U64,
  S8,
  S64
};

struct RegisterOperand {
  RegisterType Type = RegisterType::Gpr;
  Precision Width = Precision::None;
  /// Addressed by a0 + Index.
  bool Relative = false;
  /// Counted in components, except for the address registers. The offset of a
  /// relative register may be negative.
  uint32_t Index = 0;

  bool isGeneral() const {
    return Type == RegisterType::Gpr || Type == RegisterType::UniformGpr;
  }
};

/// A source of an ALU or EFU instruction.
struct ALUSource {
  enum SourceKind : uint8_t { IsRegister, IsInteger, IsNamed };
  SourceKind Kind = IsRegister;
  Precision Width = Precision::Half;
  bool Last = false;    ///< Kill flag: the last use of the register.
  bool Repeats = false; ///< The register number increases with each repetition.
  RegisterOperand Reg;
  int32_t Value = 0; ///< An immediate, or the encoding of a named constant.
  TextSpan Span;

  bool isImmediate() const { return Kind != IsRegister; }
};

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_OPERANDKINDS_H
