//===- FrontEnd.h - OpenCL C source text to an IR module ------------------===//
//
// The module that comes out still calls every built-in function by its library
// name; lib/Builtins gives those calls their meaning.
//
// No file is opened unless the program includes one: the source, the caller's
// headers and our own come from memory.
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

/// A switch that the user may leave to the compiler.
enum class Choice : uint8_t { Open, On, Off };

struct FrontEndOptions {
  /// Decides between 32-bit and 64-bit programs; see Chip/TargetTriple.h. What
  /// the chip supports comes from the current feature record.
  std::string Triple;
  unsigned LanguageVersion = 120; ///< 100, 110, 120, 200 or 300.

  std::vector<std::string> Definitions; ///< NAME or NAME=VALUE.
  std::vector<std::string> Removals;    ///< Applied after all definitions.
  std::vector<std::string> IncludeFolders;
  /// Headers in memory: name as the program includes it, and text. A
  /// terminating NUL must follow each text. The first of equal names counts.
  std::vector<std::pair<llvm::StringRef, llvm::StringRef>> Headers;

  unsigned OptLevel = 2;
  bool OptimizeForSize = false;
  bool DebugInfo = false;
  std::string MainFileName; ///< For the debug information.
  bool UnsafeMath = false;
  bool NoSignedZeros = false;
  bool SinglePrecisionConstants = false;
  bool DenormalsAreZero = false;
  bool StrictAliasing = false; ///< Numbers have one type each.
  bool RelaxedVectorOperations = false;
  bool UniformWorkGroupSize = false;
  bool NoSubgroupIFP = false; ///< No independent forward progress.
  bool RayTracingKernel = false;
  Choice Accelerate16Bit = Choice::Open;
  Choice LargeBuffer = Choice::Open;

  bool IgnoreWarnings = false;
  bool WarningsAsErrors = false;
  bool SuppressNotes = false;
  /// Warning groups as Clang names them, such as "unused-value", with their
  /// severity.
  enum class Severity : uint8_t { Ignored, Warning, Error };
  std::vector<std::pair<std::string, Severity>> WarningGroups;
  Severity Extensions = Severity::Ignored; ///< Use of language extensions.
};

/// One compile. Everything it makes hangs on this object, so a request that is
/// abandoned in the middle frees it all by destroying the object.
class FrontEnd {
public:
  /// \p Options, \p Context and \p Log must outlive the object.
  FrontEnd(const FrontEndOptions &Options, llvm::LLVMContext &Context,
           llvm::raw_ostream &Log);
  ~FrontEnd();

  /// The module of \p Source, whose identifier is the file name in messages,
  /// or null after an error. Messages, and their number, go to the log. To be
  /// called once.
  std::unique_ptr<llvm::Module> compile(llvm::MemoryBufferRef Source);

  /// For a compile that ends in the middle: the messages so far if one of them
  /// is an error, else nothing.
  llvm::StringRef getErrors() const;

  /// The place of the function with this name in the module, as in messages;
  /// empty when the source has none. To be called once there is a module.
  std::string getPlace(llvm::StringRef Function) const;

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
