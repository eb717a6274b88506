//===- Disassembler.cpp - Disassemble instruction words -------------------===//

#include "Disassembler/Disassembler.h"
#include "Disassembler/InstructionText.h"
#include "Formats/InstructionWord.h"
#include "llvm/ADT/APFloat.h"
#include "llvm/ADT/SmallString.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;
using namespace disassembler;

namespace {

#include "AssemblyText.inc"

/// Whether source 1 of a texture instruction is a constant register. Its number
/// has more bits than a general register's, which overlap those of the
/// modifiers.
bool hasConstantTexel(uint64_t Word) {
  using F = CInstrIsaTEX;
  const bool HasDescriptors = F::Src2En.get(Word) && F::Bindless.get(Word);
  return F::Class.get(Word) == KIC_TEX && F::Src1Const.get(Word) &&
         !HasDescriptors;
}

uint64_t dropConstantTexel(uint64_t Word) {
  if (hasConstantTexel(Word))
    CInstrIsaTEX::Src1.set(Word, 0);
  return Word;
}

class Writer {
public:
  Writer(uint64_t Word, unsigned Generation, raw_ostream &OS)
      : Word(dropConstantTexel(Word)), FullWord(Word), Generation(Generation),
        OS(OS) {}

  void writeInstruction();

private:
  void write(unsigned First, unsigned NumPieces);
  void writeOperand(const Piece &P, uint64_t Value, bool Full);
  void writeTypedOperand(const Piece &P, uint64_t Value, bool Full);
  void writeWord(const char *Words, uint64_t Number);
  void writeMask(unsigned Mask);

  void writeComponent(const char *File, unsigned Number);
  void writeRegister(unsigned Number, bool Full);
  void writeConstant(unsigned Number, bool Full);
  void writeRelative(unsigned Value, bool Full);
  void writeDirect(unsigned Value, bool Full);
  void writeInteger(int64_t Value, bool Full);
  void writeFloat(uint32_t Bits, bool Full);
  void writeNamedFloat(unsigned Index, bool Full);
  void writeOffset(int64_t Offset);

  void writeMoved(uint64_t Number, bool Full);
  void writeMoveSource(bool Full);
  void writeSource(unsigned Value, unsigned Type, bool Full);
  void writeThird(unsigned Value, bool IsConstant, bool Full);
  void writeTexel(bool Full);
  bool isFullDatum() const;

  const uint64_t Word;     ///< Without such a constant register.
  const uint64_t FullWord; ///< With it.
  const unsigned Generation;
  raw_ostream &OS;
};

} // namespace

//===----------------------------------------------------------------------===//
// Registers and numbers
//===----------------------------------------------------------------------===//

void Writer::writeComponent(const char *File, unsigned Number) {
  OS << File << Number / 4 << '.' << "xyzw"[Number % 4];
}

void Writer::writeRegister(unsigned Number, bool Full) {
  enum { ProgramCounter = 240, MultiBlock = 241, Dummy = 252 };
  if (Number >= RegisterNumber::FirstPredicate && Number < Dummy)
    writeComponent("p", Number - RegisterNumber::FirstPredicate);
  else if (Number >= RegisterNumber::FirstUniformPredicate && Number < Dummy)
    writeComponent("up", Number - RegisterNumber::FirstUniformPredicate);
  else if (Number >= Dummy)
    writeComponent("dr", Number);
  else if (Number == ProgramCounter)
    OS << "pcreg";
  else if (Number == MultiBlock)
    OS << "mbreg";
  else if (Number >= RegisterNumber::FirstUniform)
    writeComponent(Full ? "sr" : "hsr", Number);
  else
    writeComponent(Full ? "r" : "hr", Number);
}

void Writer::writeConstant(unsigned Number, bool Full) {
  writeComponent(Full ? "c" : "hc", Number);
}

void Writer::writeOffset(int64_t Offset) {
  if (Offset)
    OS << (Offset < 0 ? " - " : " + ") << std::abs(Offset);
}

void Writer::writeRelative(unsigned Value, bool Full) {
  const char *File = "r";
  int64_t Offset = SourceValue::RelativeOffset.get(Value);
  if ((Value & SourceValue::RelativeConst) == SourceValue::RelativeConst) {
    File = "c";
  } else if (Generation == Mk6) {
    if ((Value & SourceValue::LocalRelative) == SourceValue::LocalRelative)
      File = "l";
    Offset &= 0xFF;
  }
  // Only Mk4 has negative offsets.
  if (Generation == Mk4)
    Offset = SignExtend64(Offset, SourceValue::RelativeOffset.Width);
  OS << (Full ? "" : "h") << File << "<a0";
  writeOffset(Offset);
  OS << '>';
}

/// Prints a source that is neither a constant register nor an immediate.
void Writer::writeDirect(unsigned Value, bool Full) {
  if (Value & SourceValue::Relative)
    return writeRelative(Value, Full);
  if (Value & SourceValue::LastUse)
    OS << "(last)";
  if (Generation == Mk6 && Value & SourceValue::LocalDirect)
    writeComponent(Full ? "l" : "hl", Value & 0xFF);
  else
    writeRegister(Value & 0xFF, Full);
}

void Writer::writeInteger(int64_t Value, bool Full) {
  if (Full)
    OS << Value;
  else
    OS << "h(" << Value << ')';
}

void Writer::writeFloat(uint32_t Bits, bool Full) {
  APFloat Number = Full ? APFloat(APFloat::IEEEsingle(), APInt(32, Bits))
                        : APFloat(APFloat::IEEEhalf(), APInt(16, Bits));
  SmallString<32> Text;
  if (Number.isNaN())
    Text = "nan";
  else if (Number.isInfinity())
    Text = Number.isNegative() ? "-inf" : "inf";
  else
    Number.toString(Text, /*FormatPrecision=*/0, /*FormatMaxPadding=*/3);
  const bool IsWhole = Number.isFinite() && !Text.str().contains('.');
  OS << (Full ? "(" : "h(") << Text << (IsWhole ? ".0)" : ")");
}

void Writer::writeNamedFloat(unsigned Index, bool Full) {
  OS << (Full ? "(" : "h(");
  writeWord("0.0,0.5,1.0,2.0,e,pi,1/pi,1/log2(e),log2(e),1/log2(10),log2(10),"
            "4.0",
            Index);
  OS << ')';
}

//===----------------------------------------------------------------------===//
// Operands of single instruction classes
//===----------------------------------------------------------------------===//

void Writer::writeMoved(uint64_t Number, bool Full) {
  if (CInstrIsaMOV::DstRel.get(Word)) {
    OS << (Full ? "r<a0" : "hr<a0");
    writeOffset(Generation == Mk4 ? int8_t(Number) : Number);
    OS << '>';
  } else if (Number == RegisterNumber::A0 || Number == RegisterNumber::A1) {
    OS << (Number == RegisterNumber::A0 ? "a0" : "a1");
  } else {
    writeRegister(Number, Full);
  }
}

void Writer::writeMoveSource(bool Full) {
  enum { F16, F32, U16, U32 };
  const uint32_t Source = CInstrIsaMOV::Src.get(Word);
  const unsigned Type = CInstrIsaMOV::SrcType.get(Word);
  switch (SourceType(CInstrIsaMOV::SrcClass.get(Word))) {
  case SourceType::Register:
    return writeDirect(Source & 0xFFF, Full);
  case SourceType::Constant:
    return writeConstant(Source & 0xFFF, Full);
  case SourceType::Immediate:
    if (Type == F16 || Type == F32)
      return writeFloat(Source, Full);
    if (Type == U16 || Type == U32)
      return writeInteger(Full ? Source : uint16_t(Source), Full);
    return writeInteger(Full ? int32_t(Source) : int16_t(Source), Full);
  }
  OS << '?';
}

void Writer::writeSource(unsigned Value, unsigned Type, bool Full) {
  switch (SourceType(Type)) {
  case SourceType::Register:
    return writeDirect(Value, Full);
  case SourceType::Constant:
    return writeConstant(Value, Full);
  case SourceType::Immediate:
    if (Value & SourceValue::NamedFloat)
      return writeNamedFloat(Value & 0xF, !(Value & SourceValue::LastUse));
    return writeInteger(SignExtend64<11>(Value), Full);
  }
  OS << '?';
}

void Writer::writeThird(unsigned Value, bool IsConstant, bool Full) {
  if (IsConstant)
    return writeConstant(Value, Full);
  const bool IsImmediate = (Value & 0xE00) == SourceValue::SmallImmediate;
  if (Generation != Mk6 || !IsImmediate)
    return writeDirect(Value, Full);
  if ((Value & SourceValue::SmallNamedFloat) == SourceValue::SmallNamedFloat)
    return writeNamedFloat(Value & 0xF, !(Value & 0x80));
  writeInteger(SignExtend64<8>(Value), Full);
}

void Writer::writeTexel(bool Full) {
  const unsigned Value = CInstrIsaTEX::Src1.get(FullWord);
  if (hasConstantTexel(FullWord))
    writeConstant(Value, Full);
  else
    writeRegister(Value & 0xFF, Full);
}

bool Writer::isFullDatum() const {
  constexpr unsigned S8 = 7;
  const unsigned Type = CInstrIsaLDST::LdstType.get(Word);
  return Type & 1 && Type != S8;
}

//===----------------------------------------------------------------------===//
// Text
//===----------------------------------------------------------------------===//

void Writer::writeWord(const char *Words, uint64_t Number) {
  for (; Number && *Words; ++Words)
    Number -= *Words == ',';
  if (Number) {
    OS << '?';
    return;
  }
  const char *End = Words;
  while (*End && *End != ',')
    ++End;
  OS.write(Words, End - Words);
}

void Writer::writeMask(unsigned Mask) {
  for (unsigned I = 0; I < 4; ++I)
    OS << (Mask >> I & 1 ? "xyzw"[I] : 'o');
}

/// Prints an ALU source of 12 bits. The two bits after it specify its type.
void Writer::writeTypedOperand(const Piece &P, uint64_t Value, bool Full) {
  const unsigned Type = Word >> P.V.Low.First >> 12 & 3;
  switch (P.K) {
  case Piece::Operand:
    return writeDirect(Value & 0xFFF, Full);
  case Piece::Source:
    return writeSource(Value, Type, Full);
  case Piece::Third:
    return writeThird(Value, Type & 1, Full);
  case Piece::Bits:
    return Type & 1 ? writeInteger(Value, Full) : writeDirect(Value, Full);
  default:
    KCLC_UNREACHABLE("not an operand");
  }
}

void Writer::writeOperand(const Piece &P, uint64_t Value, bool Full) {
  switch (P.K) {
  case Piece::Signed:
    OS << SignExtend64(Value, P.V.getWidth());
    break;
  case Piece::Count:
    OS << Value + 1;
    break;
  case Piece::Offset:
    writeOffset(SignExtend64(Value, P.V.getWidth()));
    break;
  case Piece::Plus:
    writeOffset(Value);
    break;
  case Piece::Float:
    writeFloat(Value, Full);
    break;
  case Piece::Register:
    writeRegister(Value, Full);
    break;
  case Piece::Constant:
    writeConstant(Value, Full);
    break;
  case Piece::Target:
    writeComponent("rt", Value);
    break;
  case Piece::Moved:
    writeMoved(Value, Full);
    break;
  case Piece::Value:
    writeMoveSource(Full);
    break;
  case Piece::Datum:
    writeRegister(Value, isFullDatum());
    break;
  case Piece::Texel:
    writeTexel(Full);
    break;
  case Piece::Mask:
    writeMask(Value);
    break;
  default:
    writeTypedOperand(P, Value, Full);
  }
}

void Writer::write(unsigned First, unsigned NumPieces) {
  for (const Piece *P = &Pieces[First], *End = P + NumPieces; P != End; ++P) {
    const uint64_t Value = P->V.get(Word);
    switch (P->K) {
    case Piece::Text:
      OS.write(&Chars[P->Index], P->Argument);
      break;
    case Piece::Word:
      writeWord(&Chars[P->Index], Value);
      break;
    case Piece::Number:
      OS << Value;
      break;
    case Piece::Part:
      write(P->Index, P->Argument);
      break;
    case Piece::If:
    case Piece::IfNot:
      if ((Value == P->Argument) != (P->K == Piece::If))
        P += P->Index;
      break;
    case Piece::ForGeneration:
    case Piece::ForOthers:
      if ((Generation == P->Argument) != (P->K == Piece::ForGeneration))
        P += P->Index;
      break;
    default:
      writeOperand(*P, Value, P->W.isFull(Word));
    }
  }
}

static const Row *findRow(const Class &C, uint64_t Word, unsigned Generation) {
  const ArrayRef<Row> Found(&Rows[C.FirstRow], &Rows[C.EndRow]);
  const Row *R = find_if(Found, [&](const Row &R) {
    return (Word & R.Mask) == R.Match && Generation >= R.FirstGeneration &&
           Generation <= R.LastGeneration &&
           R.Same[0].get(Word) == R.Same[1].get(Word);
  });
  return R == Found.end() ? nullptr : R;
}

void Writer::writeInstruction() {
  const Class &C = Classes[CInstrIsa::Class.get(Word)];
  write(C.FirstPiece, C.NumPieces);
  if (const Row *R = findRow(C, Word, Generation))
    write(R->FirstPiece, R->NumPieces);
  else
    OS << "???";
  OS << ';';
}

void dump_instrs(uint64_t Word, unsigned Generation, raw_ostream &OS) {
  const bool IsKnown = Generation >= Mk4 && Generation <= Mk6;
  Writer(Word, IsKnown ? Generation : Mk6, OS).writeInstruction();
}

std::string dump_instrs(const uint64_t *Word, unsigned Generation) {
  std::string Text;
  raw_string_ostream OS(Text);
  dump_instrs(*Word, Generation, OS);
  return OS.str();
}
