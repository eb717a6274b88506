//===- Diagnostics.cpp - Errors and warnings of the assembler -------------===//

#include "Assembly/Diagnostics.h"
#include "Support/Recovery.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

#define GET_DIAGNOSTICS
#include "AssemblerDiagnostics.inc"
#undef GET_DIAGNOSTICS

// Builds the assembler's diagnostics and prints them against the source. makeDiagnostic fills in a
// format once, so a DiagnosticValue carries finished text. The source itself is not kept:
// pretty_print must be given the text in which the span was measured, and finds the line and its
// number from the offset alone.
void TextSpan::extend(TextSpan Other) {
  // Computed before Offset changes, because end() reads it: 10 to 12 extended by 4 to 7 gives
  // offset 4 and length 8.
  const uint32_t End = std::max(end(), Other.end());
  Offset = std::min(Offset, Other.Offset);
  Length = End - Offset;
}

DiagnosticSet llvm::KGPU::Asm::getDefaultWarnings() {
  DiagnosticSet Set;
  for (Diagnostic Code : DefaultWarnings)
    Set.set(unsigned(Code));
  return Set;
}

DiagnosticValue
llvm::KGPU::Asm::makeDiagnostic(TextSpan Span, DiagnosticType Type,
                                const Message &M, StringRef Operation,
                                ArrayRef<std::string> Arguments) {
  DiagnosticValue D{Span, Type, {}, {}};
  D.Message = Type == DiagnosticType::Warning ? "warning " : "error ";
  D.Message += DiagnosticNames[unsigned(M.Code)];
  D.Message += ": ";
  StringRef Rest = M.Text;
  while (!Rest.empty()) {
    unsigned Number;
    if (Rest.consume_front("{op}")) {
      D.Message += Operation;
    } else if (Rest.size() > 2 && Rest[0] == '{' && Rest[2] == '}' &&
               !Rest.substr(1, 1).getAsInteger(10, Number)) {
      // Only one digit fits between the braces, so a format reaches at most ten arguments.
      // Inserted text is not scanned again, so braces in an argument stay as they are.
      KCLC_ASSERT(Number < Arguments.size() && "an argument is missing");
      D.Message += Arguments[Number];
      Rest = Rest.drop_front(3);
    } else {
      D.Message += Rest.front();
      Rest = Rest.drop_front();
    }
  }
  return D;
}

void DiagnosticValue::pretty_print(raw_ostream &OS, StringRef Text,
                                   StringRef SourceName) const {
  const StringRef Before = Text.take_front(Span.Offset);
  // npos + 1 is 0, for the first line.
  const size_t LineStart = Before.rfind('\n') + 1;
  const StringRef Line = Text.drop_front(LineStart).split('\n').first;
  OS << SourceName << ':' << Before.count('\n') + 1 << ' ' << Message << '\n';
  // An empty span still gets its "^", and Length - 1 below cannot wrap.
  const size_t Length = std::max<size_t>(Span.Length, 1);
  const size_t Covered = Span.Offset - LineStart + Length;
  OS << Line << '\n';
  OS.indent(Span.Offset - LineStart) << '^' << std::string(Length - 1, '-');
  // Pads the marker to the width of the line: 10 characters marked at column 4 for 3 get 3 blanks.
  OS.indent(Line.size() > Covered ? Line.size() - Covered : 0) << '\n';
  for (const std::string &Note : Notes)
    OS << "  note: " << Note << '\n';
}
