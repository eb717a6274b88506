//===- Sources.cpp - Encode register and immediate operands ---------------===//

#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

// Packs parsed operands into the source fields of ALU instruction words. getRegisterNumber yields
// plain 8-bit numbers and getSourceRegister adds the forms that need 12 bits. encodeSource and
// encodeALU3Source combine its result with the last-use flag, or encode an immediate instead,
// before they set the fields. They tell constants from other operands differently: one writes a
// source type, the other a constant flag.
unsigned llvm::KGPU::Asm::getRegisterNumber(const RegisterOperand &R) {
  constexpr unsigned ProgramCounter = 240, MultiBlock = 241;
  unsigned First = 0;
  switch (R.Type) {
  case RegisterType::Predicate:
    First = RegisterNumber::FirstPredicate;
    break;
  case RegisterType::UniformPredicate:
    First = RegisterNumber::FirstUniformPredicate;
    break;
  case RegisterType::Address:
    First = RegisterNumber::A0;
    break;
  case RegisterType::PCReg:
    First = ProgramCounter;
    break;
  case RegisterType::MBReg:
    First = MultiBlock;
    break;
  case RegisterType::CycleCounter:
    First = RegisterNumber::CycleCounter;
    break;
  default:
    break;
  }
  // Types without a case start at 0. A constant with index 300 keeps only 44 here;
  // encodeIndexedBase writes the remaining 300 >> 8 = 1 separately.
  return (First + R.Index) & 0xFF;
}

unsigned llvm::KGPU::Asm::getSourceRegister(const RegisterOperand &R,
                                            unsigned Generation) {
  const unsigned Offset = R.Index & SourceValue::RelativeOffset.max();
  switch (R.Type) {
  case RegisterType::Constant:
    return R.Relative ? SourceValue::RelativeConst | Offset : R.Index & 0xFFF;
  case RegisterType::LMBroadcast:
    return (R.Index & 0xFF) |
           (R.Relative ? SourceValue::LocalRelative : SourceValue::LocalDirect);
  default:
    if (!R.Relative)
      return getRegisterNumber(R);
    // On Mk6 this form keeps just the low eight bits of the offset, while a relative constant uses
    // the full offset field.
    return SourceValue::Relative | (Generation == Mk6 ? Offset & 0xFF : Offset);
  }
}

// A relative constant does not count: its value already carries RelativeConst, and encodeSource
// gives it the register type.
static bool isDirectConstant(const ALUSource &Source) {
  return Source.Kind == ALUSource::IsRegister &&
         Source.Reg.Type == RegisterType::Constant && !Source.Reg.Relative;
}

void llvm::KGPU::Asm::encodeSource(uint64_t &Word, unsigned Number,
                                   const ALUSource &Source,
                                   unsigned Generation) {
  using F = CInstrIsaALU2;
  // Integers and named constants share this type; only a register changes it.
  SourceType Type = SourceType::Immediate;
  unsigned Value = SourceValue::Immediate.max() & Source.Value;
  if (Source.Kind == ALUSource::IsNamed) {
    Value |= Source.Width == Precision::Half ? SourceValue::NamedHalf
                                             : SourceValue::NamedFloat;
  } else if (Source.Kind == ALUSource::IsRegister) {
    Type =
        isDirectConstant(Source) ? SourceType::Constant : SourceType::Register;
    Value = getSourceRegister(Source.Reg, Generation) |
            (Source.Last ? SourceValue::LastUse : 0);
  }
  F::Src[Number].set(Word, Value);
  F::SrcType[Number].set(Word, unsigned(Type));
}

void llvm::KGPU::Asm::encodeALU3Source(uint64_t &Word, unsigned Number,
                                       const ALUSource &Source, bool HasMasks,
                                       unsigned Generation) {
  using F = CInstrIsaALU3;
  unsigned Value = 0;
  switch (Source.Kind) {
  case ALUSource::IsRegister:
    Value = getSourceRegister(Source.Reg, Generation) |
            (Source.Last ? SourceValue::LastUse : 0);
    break;
  case ALUSource::IsInteger:
    // With masks 0x1234 becomes 0x234; without them it becomes 0x34 plus the marker of a small
    // immediate.
    Value = HasMasks ? Source.Value & 0xFFF
                     : SourceValue::SmallImmediate | (Source.Value & 0xFF);
    break;
  case ALUSource::IsNamed:
    Value = Source.Value |
            (Source.Width == Precision::Half ? SourceValue::SmallNamedHalf
                                             : SourceValue::SmallNamedFloat);
    break;
  }
  F::Src[Number].set(Word, Value & F::Src[Number].max());
  // A 12-bit mask has no marker in its value, so it sets the same flag as a direct constant.
  // Source 1 gets no flag.
  const bool IsConstant =
      isDirectConstant(Source) || (Source.isImmediate() && HasMasks);
  if (Number != 1)
    (Number ? F::Src2Const : F::Src0Const).set(Word, IsConstant);
}

Optional<uint32_t> llvm::KGPU::Asm::getSpecialFloat(NamedFloat Float,
                                                    bool IsFull) {
  // An infinity has all exponent bits set and an empty fraction. The NaN has all fraction bits set
  // as well, and a clear sign. On None the caller has to deal with the name itself.
  switch (Float) {
  case NamedFloat::Inf:
    return IsFull ? 0x7F800000 : 0x7C00;
  case NamedFloat::NegInf:
    return IsFull ? 0xFF800000 : 0xFC00;
  case NamedFloat::NaN:
    return IsFull ? 0x7FFFFFFF : 0x7FFF;
  default:
    return None;
  }
}
