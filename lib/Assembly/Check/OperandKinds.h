//===- OperandKinds.h - What the operands of a statement are ----*- C++ -*-===//
//
// Checks find out what an operand is; encoding puts it into the word.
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

/// What a move must write to.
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
  /// The address register a0 is added to the number.
  bool Relative = false;
  /// Counts components, but in the address registers. Relative registers may
  /// have a negative one.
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
  bool Last = false;    ///< nobody reads the register afterwards
  bool Repeats = false; ///< each repetition reads the next register
  RegisterOperand Reg;
  int32_t Value = 0; ///< of an integer, or the number of a named constant
  TextSpan Span;

  bool isImmediate() const { return Kind != IsRegister; }
};

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_CHECK_OPERANDKINDS_H
