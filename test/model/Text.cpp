//===- Text.cpp - Print instructions for messages and traces --------------===//

#include "Instruction.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/raw_ostream.h"

using namespace model;
using llvm::raw_string_ostream;

static const char *mnemonic(Op Code) {
  static constexpr const char *Texts[] = {
#define OP(GROUP, NUMBER, NAME, TEXT) TEXT,
#include "Ops.def"
#undef OP
      "?"};
  return Texts[unsigned(Code)];
}

static const char *typeName(const Instruction &I, DataType T) {
  static constexpr const char *Names[] = {"f16", "f32", "u16",   "u32",
                                          "s16", "s32", "s8_16", "s8_32"};
  if (I.Kind == Class::Memory && T == MemoryU8)
    return "u8";
  if (I.Kind == Class::Memory && T == MemoryS8)
    return "s8";
  return Names[unsigned(T)];
}

std::string model::toString(const Operand &O) {
  std::string Text;
  raw_string_ostream OS(Text);
  if (O.Absolute)
    OS << "|";
  if (O.Negate)
    OS << (O.Kind == File::Predicate ? "!" : "-");
  auto Component = [&](const char *Prefix) {
    OS << (O.Full ? "" : "h") << Prefix;
    if (O.Relative)
      OS << "<a0 + " << O.Number << ">";
    else
      OS << O.Number / 4 << "."
         << "xyzw"[O.Number % 4];
  };
  switch (O.Kind) {
  case File::None:
    OS << "none";
    break;
  case File::General:
    Component("r");
    break;
  case File::Uniform:
    Component("ur");
    break;
  case File::Constant:
    Component("c");
    break;
  case File::Local:
    Component("l");
    break;
  case File::Predicate:
    OS << (O.OfWave ? "up0." : "p0.") << "xyzw"[O.Number];
    break;
  case File::A0:
    OS << "a0.x";
    break;
  case File::A1:
    OS << "a1.x";
    break;
  case File::Immediate:
    OS << llvm::format_hex(O.Immediate, 1);
    break;
  case File::Cycles:
    OS << "cycles";
    break;
  }
  if (O.Absolute)
    OS << "|";
  return OS.str();
}

static void writeMarks(llvm::raw_ostream &OS, const Instruction &I) {
  if (I.JoinPoint)
    OS << "(jp)";
  if (I.LongSync)
    OS << "(sy)";
  if (I.ShortSync)
    OS << "(ss)";
  if (I.Repeat)
    OS << "(rpt" << unsigned(I.Repeat) << ")";
  if (I.Nops && I.Code != Op::Nop)
    OS << "(nop" << unsigned(I.Nops) << ")";
}

static void writeAddress(llvm::raw_ostream &OS, const Instruction &I) {
  OS << "[";
  if (I.Base.Kind != File::None)
    OS << toString(I.Base) << " + ";
  if (I.Index.Kind != File::None)
    OS << toString(I.Index)
       << (I.Scale > 1 ? " * " + std::to_string(I.Scale) : "") << " + ";
  OS << I.Offset << "]";
}

std::string model::toString(const Instruction &I) {
  std::string Text;
  raw_string_ostream OS(Text);
  writeMarks(OS, I);
  OS << mnemonic(I.Code);
  if (I.Code == Op::Unknown) {
    OS << " " << llvm::format_hex(I.Word, 18);
    return OS.str();
  }
  if (I.Kind == Class::Memory)
    OS << "." << typeName(I, I.From);
  else if (I.Kind == Class::Move && I.Code != Op::MovMsk)
    OS << "." << typeName(I, I.From) << typeName(I, I.To);
  static constexpr const char *Conditions[8] = {"lt", "le", "gt", "ge",
                                                "eq", "ne", "?",  "?"};
  switch (I.Code) {
  case Op::CmpsF:
  case Op::CmpvF:
  case Op::CmpsU:
  case Op::CmpsS:
  case Op::CmpvU:
  case Op::CmpvS:
    OS << "." << Conditions[I.Condition];
    break;
  default:
    break;
  }
  if (I.Saturate)
    OS << "(sat)";
  const char *Separator = " ";
  auto Next = [&]() -> llvm::raw_ostream & {
    OS << Separator;
    Separator = ", ";
    return OS;
  };
  for (unsigned N = 0; N < I.NumDestinations; ++N)
    Next() << toString(I.Destination[N]);
  if (I.Kind == Class::Memory)
    writeAddress(Next(), I);
  for (unsigned N = 0; N < I.NumSources; ++N)
    Next() << (I.Source[N].Advances ? "(r)" : "") << toString(I.Source[N]);
  if (I.Bounds)
    Next() << "rows " << I.Bounds->First << " to " << I.Bounds->Last;
  if (I.Kind == Class::Memory && I.Count > 1)
    Next() << unsigned(I.Count);
  if (I.Kind == Class::Flow && I.Target)
    Next() << (I.Target > 0 ? "+" : "") << I.Target;
  if (I.Code == Op::Nop && I.Nops)
    Next() << unsigned(I.Nops);
  return OS.str();
}
