//===- Diagnostics.h - What the assembler says of a text --------*- C++ -*-===//
//
// tables/diagnostics.txt holds every text with its code.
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

/// A part of the text, in bytes.
struct TextSpan {
  uint32_t Offset = 0;
  uint32_t Length = 0;

  uint32_t end() const { return Offset + Length; }
  /// Widens the span so that it covers the other one, too.
  void extend(TextSpan Other);
};

#define GET_DIAGNOSTIC_CODES
#include "AssemblerDiagnostics.inc"
#undef GET_DIAGNOSTIC_CODES

/// A text with its code. "{0}" stands for the first argument, "{op}" for the
/// name of the operation.
struct Message {
  Diagnostic Code;
  const char *Text;
};

/// All messages by name.
namespace Messages {
#define GET_MESSAGES
#include "AssemblerDiagnostics.inc"
#undef GET_MESSAGES
} // namespace Messages

using DiagnosticSet = std::bitset<NumDiagnostics>;

/// The codes that do not keep a text from being assembled.
DiagnosticSet getDefaultWarnings();

enum class DiagnosticType { Error, Warning };

struct DiagnosticValue {
  TextSpan Span;
  DiagnosticType Type = DiagnosticType::Error;
  std::string Message; ///< with its kind and code
  std::vector<std::string> Notes;

  /// Prints the message, the line of \p Text that it is about with a marker
  /// below, and the notes.
  void pretty_print(raw_ostream &OS, StringRef Text,
                    StringRef SourceName) const;
};

/// Arguments of messages as texts.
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
