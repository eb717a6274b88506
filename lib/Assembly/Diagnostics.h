//===- Diagnostics.h - Errors and warnings of the assembler -----*- C++ -*-===//
//
// Their texts and codes are in tables/diagnostics.txt.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ASSEMBLY_DIAGNOSTICS_H
#define KCLC_ASSEMBLY_DIAGNOSTICS_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringExtras.h"
#include <bitset>
#include <string>
#include <vector>

namespace llvm {
class raw_ostream;

namespace KGPU {
namespace Asm {

/// A range of the text, in bytes.
struct TextSpan {
  uint32_t Offset = 0;
  uint32_t Length = 0;

  uint32_t end() const { return Offset + Length; }
  /// Extends the span to cover \p Other, and everything in between.
  void extend(TextSpan Other);
};

#define GET_DIAGNOSTIC_CODES
#include "AssemblerDiagnostics.inc"
#undef GET_DIAGNOSTIC_CODES

/// The format of a diagnostic. "{0}" is replaced with the first argument,
/// "{op}" with the name of the operation.
struct Message {
  Diagnostic Code;
  const char *Text;
};

/// One Message for each format, by name.
namespace Messages {
#define GET_MESSAGES
#include "AssemblerDiagnostics.inc"
#undef GET_MESSAGES
} // namespace Messages

using DiagnosticSet = std::bitset<NumDiagnostics>;

/// Returns the codes that are warnings by default.
DiagnosticSet getDefaultWarnings();

enum class DiagnosticType { Error, Warning };

struct DiagnosticValue {
  TextSpan Span;
  DiagnosticType Type = DiagnosticType::Error;
  std::string Message; ///< Begins with the type and the code.
  std::vector<std::string> Notes;

  /// Prints the message, the source line with a marker below, and the notes.
  void pretty_print(raw_ostream &OS, StringRef Text,
                    StringRef SourceName) const;
};

/// Conversions of message arguments to strings.
inline std::string toText(StringRef Text) { return Text.str(); }
inline std::string toText(const char *Text) { return Text; }
inline std::string toText(char Character) { return {Character}; }
inline std::string toText(int64_t Number) { return itostr(Number); }
inline std::string toText(uint64_t Number) { return utostr(Number); }
inline std::string toText(int Number) { return itostr(Number); }
inline std::string toText(unsigned Number) { return utostr(Number); }

DiagnosticValue makeDiagnostic(TextSpan Span, DiagnosticType Type,
                               const Message &M, StringRef Operation,
                               ArrayRef<std::string> Arguments);

} // namespace Asm
} // namespace KGPU
} // namespace llvm

#endif // KCLC_ASSEMBLY_DIAGNOSTICS_H
