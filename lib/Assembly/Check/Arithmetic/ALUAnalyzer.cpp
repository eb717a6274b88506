//===- ALUAnalyzer.cpp - Base class of ALU and EFU checks -----------------===//

#include "Assembly/Check/Arithmetic/ALUAnalyzer.h"
#include "Assembly/Encode/Sources.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

//===----------------------------------------------------------------------===//
// Prefixes
//===----------------------------------------------------------------------===//

bool ALUAnalyzer::isRepeat(PrefixName Name) {
  // Needs the repeat prefixes to be consecutive in the enumeration, from Rpt to Rpt3.
  return Name >= PrefixName::Rpt && Name <= PrefixName::Rpt3;
}

bool ALUAnalyzer::analyzeNops(ArrayRef<BitField> SrcRpt, unsigned Count,
                              TextSpan Span) {
  // The count is split over two one-bit fields, low bit first: 2 stores 0 and 1, and 3 stores 1
  // and 1. SrcRpt must have at least two elements.
  SrcRpt[0].set(Word, Count & 1);
  SrcRpt[1].set(Word, Count >> 1);
  NumNops = Count;
  // Repeat is nonzero from analyzeRepeat() on, so this finds a repeat prefix that was analyzed
  // before the nops.
  return !Repeat || fail(Span, Messages::NopsAfterRepeat);
}

bool ALUAnalyzer::analyzeRepeat(const Token<PrefixName> &Prefix) {
  // The distance from Rpt is the count, except that plain (rpt) gives 0 and is raised to 1. (rpt1)
  // also gives 1, and (rpt3) gives 3.
  Repeat = std::max(1, int(Prefix.Value) - int(PrefixName::Rpt));
  CInstrIsa::Repeat.set(Word, Repeat);
  return expectOnce(SeenRepeats, Prefix.Span, Messages::RepeatedPrefix,
                    "(rpt*)");
}

unsigned ALUAnalyzer::getNumNops(PrefixName Name) {
  // Zero tells the caller that the prefix is not a nop. Otherwise the result is 1 to 3, which
  // relies on Nop1 to Nop3 being consecutive.
  if (Name < PrefixName::Nop1 || Name > PrefixName::Nop3)
    return 0;
  return 1 + unsigned(Name) - unsigned(PrefixName::Nop1);
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool ALUAnalyzer::analyzeDestination(const Operand &O, const Message &Relative,
                                     const Message &Other,
                                     RegisterOperand &Dst) {
  // Kept for countDestination(), which gets no operand and needs a place to report errors.
  DstSpan = O.Span;
  if (const auto *R = O.as<AsmRegister>())
    return getRegister(*R, O.Span, Dst);
  if (O.as<AsmRelativeRegister>())
    return fail(O.Span, Relative);
  const auto *Name = O.as<Identifier>();
  if (!Name || !Name->Keyword ||
      Name->Keyword->Kind != KeywordKind::RegisterName)
    return fail(O.Span, Other);
  // A register given by keyword sets just the type; the other members of Dst keep their values.
  Dst.Type = RegisterType(Name->Keyword->Value);
  return true;
}

bool ALUAnalyzer::analyzeSourceRepeat(const OperandModifierToken &Flag,
                                      FlagNames &Seen, const Message &Repeated,
                                      ALUSource &Source) {
  if (!expectOnce(Seen, Flag.Span, Repeated, "(r)"))
    return false;
  // Depends on the repeat prefix, so prefixes must be analyzed before source flags. Without a
  // repeat, the flag is reported and Repeats stays false.
  Source.Repeats = Repeat != 0;
  return Source.Repeats || check(Flag.Span, Messages::RepeatWithoutEffect);
}

bool ALUAnalyzer::analyzeLastUse(const OperandModifierToken &Flag,
                                 const Operand &O, FlagNames &Seen,
                                 const Message &Repeated, ALUSource &Source) {
  const auto *R = O.as<AsmRegister>();
  // Full and half general registers accept the flag. Relative registers fail here as well, because
  // they are a different kind of operand.
  if (!R || (R->Type != AsmRegisterType::R && R->Type != AsmRegisterType::Hr))
    return fail(Flag.Span, Messages::LastWithoutRegister);
  Source.Last = true;
  return expectOnce(Seen, Flag.Span, Repeated, "(last)");
}

bool ALUAnalyzer::analyzeSource(const Operand &O, unsigned Number,
                                unsigned NumBits, ALUSource &Source) {
  Source.Span = O.Span;
  if (const auto *L = O.as<Literal>())
    return analyzeImmediate(O, *L, NumBits, Source);
  // After this test the operand is one of the two register kinds. analyzeSourceRegister() relies
  // on that when it dereferences the relative register without a null check.
  if (!O.as<AsmRegister>() && !O.as<AsmRelativeRegister>())
    return fail(O.Span, Messages::NoSourceOperand, Number);
  return analyzeSourceRegister(O, Source);
}

bool ALUAnalyzer::analyzeSourceRegister(const Operand &O, ALUSource &Source) {
  RegisterOperand &R = Source.Reg;
  if (const auto *Direct = O.as<AsmRegister>()) {
    if (!getRegister(*Direct, O.Span, R))
      return false;
  } else if (!getRelativeRegister(*O.as<AsmRelativeRegister>(), O.Span, R)) {
    return false;
  }
  Source.Width = R.Width;
  if (R.isGeneral() || R.Type == RegisterType::Constant)
    return true;
  // General registers and constants have returned by now. Of the remaining types, LMBroadcast
  // alone is a source, and just on Mk6.
  if (R.Type != RegisterType::LMBroadcast)
    return fail(O.Span, Messages::NoSourceRegister);
  return A.Generation == Mk6 ||
         fail(ArchitectureSupport{Mk6, Mk6}, O.Span, Messages::NoLocalSource,
              getArchitectureName(A.Generation));
}

//===----------------------------------------------------------------------===//
// Immediates
//===----------------------------------------------------------------------===//

/// Returns the encoding of a floating-point constant, if it has one.
static Optional<unsigned> getNamedConstant(const Literal &L) {
  if (L.Type == Literal::Float) {
    // 0.0, 0.5, 1.0 and 2.0 are 0 to 3; 4.0 is 11.
    static constexpr uint64_t Full[] = {0, 0x3F000000, 0x3F800000, 0x40000000,
                                        0x40800000};
    static constexpr uint64_t Half[] = {0, 0x3800, 0x3C00, 0x4000, 0x4400};
    const ArrayRef<uint64_t> Bits = L.Half ? makeArrayRef(Half) : Full;
    // Compares bit patterns, not values, so -0.0 is not found although it equals 0.0. A
    // full-precision 2.0 is 0x40000000, at position 3, which is also its encoding.
    const unsigned Number = find(Bits, L.Value) - Bits.begin();
    if (Number == Bits.size())
      return None;
    // Position 4 can't be used directly, since the named constants below occupy 4 to 10.
    return Number == 4 ? 11 : Number;
  }
  switch (NamedFloat(L.Value)) {
  case NamedFloat::E:
    return 4;
  case NamedFloat::Pi:
    return 5;
  case NamedFloat::OneOverPi:
    return 6;
  case NamedFloat::OneOverLog2E:
    return 7;
  case NamedFloat::Log2E:
    return 8;
  case NamedFloat::OneOverLog2Ten:
    return 9;
  case NamedFloat::Log2Ten:
    return 10;
  default:
    return None;
  }
}

bool ALUAnalyzer::analyzeImmediate(const Operand &O, const Literal &L,
                                   unsigned NumBits, ALUSource &Source) {
  Source.Width = L.Half ? Precision::Half : Precision::Full;
  if (L.isInteger())
    return analyzeInteger(O, L, NumBits, Source);
  const Optional<unsigned> Number = getNamedConstant(L);
  if (!Number)
    return fail(O.Span, Messages::NoSuchFloat);
  Source.Kind = ALUSource::IsNamed;
  Source.Value = *Number;
  return true;
}

bool ALUAnalyzer::analyzeInteger(const Operand &O, const Literal &L,
                                 unsigned NumBits, ALUSource &Source) {
  // Keeps the low NumBits and extends their sign. With 8 bits, 127 stays 127, but 200 becomes -56
  // and no longer equals the literal, which the last check reports.
  const int64_t Truncated = SignExtend64(L.Value, NumBits);
  Source.Kind = ALUSource::IsInteger;
  Source.Value = Truncated;
  const bool IsHex = L.Type == Literal::Hexadecimal;
  // Hexadecimal literals reach this check even if they are in range. One that changes, such as
  // 0xFF with 8 bits, goes through both checks.
  if (IsHex && !check(O.Span, Messages::HexAsSigned, NumBits, Truncated))
    return false;
  return Truncated == int64_t(L.Value) ||
         check(O.Span, Messages::ImmediateOutOfRange, NumBits,
               IsHex ? toText(L.Value) : toText(int64_t(L.Value)), Truncated);
}

//===----------------------------------------------------------------------===//
// Register use
//===----------------------------------------------------------------------===//

bool ALUAnalyzer::countUse(const ALUSource &Source) {
  // Immediates occupy no register. With (rpt2), a source marked (r) passes 2 as its extra count,
  // and one without the flag passes 0.
  return Source.isImmediate() ||
         countRegisterUse(Source.Reg, Source.Width, Source.Span,
                          Source.Repeats ? Repeat : 0, "repeat");
}

bool ALUAnalyzer::countDestination(const RegisterOperand &Dst) {
  // The destination advances with each repetition without needing a flag. Call this after
  // analyzeDestination(), which sets DstSpan.
  return countRegisterUse(Dst, Dst.Width, DstSpan, Repeat, "repeat");
}
