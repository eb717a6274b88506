//===- FrontEnd.h - Compile OpenCL C to LLVM IR -----------------*- C++ -*-===//
//
// Runs Clang's preprocessor, parser and code generator, with the GPU's built-in
// functions, extensions and attributes, and reports errors that Clang accepts.
// The module still calls built-in functions by their names in the library, such
// as _Z3maxii: lib/Builtins lowers these calls.
//
// Opens no file unless the program includes one: the source, the caller's
// headers and the kernel header are in memory.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_FRONTEND_H
#define KCLC_FRONTEND_FRONTEND_H

#include "FrontEnd/SpaceCasts.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/MemoryBufferRef.h"
#include <memory>
#include <string>
#include <vector>

namespace llvm {
class LLVMContext;
class Module;
class raw_ostream;
} // namespace llvm

namespace clang {

/// An option that is on, off, or left to the compiler.
enum class Tristate : uint8_t { Open, On, Off };

struct FrontEndOptions {
  /// Selects 32-bit or 64-bit programs; see Chip/TargetTriple.h. The features
  /// of the chip are those of the current feature record.
  std::string Triple;
  unsigned LanguageVersion = 120; ///< 100, 110, 120, 200 or 300.

  std::vector<std::string> Definitions; ///< NAME or NAME=VALUE.
  std::vector<std::string> Removals;    ///< Undefined after all definitions.
  std::vector<std::string> IncludeFolders;
  /// Headers in memory, as pairs of the name in the #include and the text,
  /// which has to be followed by a NUL. If names are equal, the first one is
  /// used.
  std::vector<std::pair<llvm::StringRef, llvm::StringRef>> Headers;

  unsigned OptLevel = 2;
  bool OptimizeForSize = false;
  bool DebugInfo = false;
  std::string MainFileName; ///< For the debug information.
  bool UnsafeMath = false;
  bool NoSignedZeros = false;
  bool FiniteMath = false;
  bool SinglePrecisionConstants = false;
  bool DenormalsAreZero = false;
  bool StrictAliasing = false; ///< Type-based alias analysis.
  bool RelaxedVectorOperations = false;
  bool UniformWorkGroupSize = false;
  bool NoSubgroupIFP = false; ///< No independent forward progress.
  bool RayTracingKernel = false;
  Tristate Accelerate16Bit = Tristate::Open;
  Tristate LargeBuffer = Tristate::Open;

  bool IgnoreWarnings = false;
  bool WarningsAsErrors = false;
  bool SuppressNotes = false;
  /// Warning groups as Clang names them, such as "unused-value", with their
  /// severity.
  enum class Severity : uint8_t { Ignored, Warning, Error };
  std::vector<std::pair<std::string, Severity>> WarningGroups;
  /// Of warnings about language extensions.
  Severity Extensions = Severity::Ignored;
};

/// A single compile. The object owns all of its state, so that destroying it
/// frees the memory of a request that was abandoned.
class FrontEnd {
public:
  /// \p Options, \p Context and \p Log must outlive the object.
  FrontEnd(const FrontEndOptions &Options, llvm::LLVMContext &Context,
           llvm::raw_ostream &Log);
  ~FrontEnd();

  /// Returns the module of \p Source, or null after an error. The identifier of
  /// \p Source is the file name in diagnostics. Writes the diagnostics and
  /// their number to the log. May only be called once.
  std::unique_ptr<llvm::Module> compile(llvm::MemoryBufferRef Source);

  /// Returns the diagnostics of an abandoned compile if one of them is an
  /// error, else an empty text.
  llvm::StringRef getErrors() const;

  /// Returns the source location of \p Function, a name in the module, as
  /// file:line:column; empty if the source doesn't declare it. Only valid after
  /// compile() has returned a module.
  std::string getLocation(llvm::StringRef Function) const;

private:
  const FrontEndOptions &Options;
  llvm::LLVMContext &Context;
  llvm::raw_ostream &Log;
  SpaceCasts Casts;
  struct State;
  std::unique_ptr<State> S;
};

} // namespace clang

#endif // KCLC_FRONTEND_FRONTEND_H
