//===- front-end.cpp - Run the front end ----------------------------------===//
//
// Prints the IR that the front end generates. Messages are printed to standard
// output, too, so that a single FileCheck can match both.
//
//===----------------------------------------------------------------------===//

#include "Builtins/BuiltinLowering.h"
#include "Builtins/Library/BuiltinLibrary.h"
#include "Chip/TargetTriple.h"
#include "ChipOption.h"
#include "CommandLine.h"
#include "FrontEnd/FrontEnd.h"
#include "IR/Intrinsics/IRVerifier.h"
#include "IR/KContext.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

static cl::opt<std::string> Input(cl::Positional, cl::desc("FILE"),
                                  cl::init("-"));
static ChipOption Chip("chip", cl::init(0x44021400));
static cl::opt<bool> Wide("64", cl::desc("64-bit program"));
static ChoiceOption<100, 110, 120, 200, 300> Version("cl-std", cl::init(200));
static LevelOption OptLevel("O", cl::Prefix, cl::init(2));
static cl::opt<bool> Lower("lower", cl::desc("Lower built-in functions"));
static cl::opt<bool> UnsafeMath("unsafe-math");
static cl::opt<bool> DebugInfo("g");
static cl::list<std::string> Definitions("D", cl::Prefix);
static cl::list<std::string> IncludeFolders("I", cl::Prefix);

int main(int argc, char **argv) {
  parseCommandLine(argc, argv);
  if (!initializeTargetFeaturesOnce(Chip)) {
    errs() << "unknown chip\n";
    return 2;
  }
  auto Source = MemoryBuffer::getFileOrSTDIN(Input);
  if (!Source) {
    errs() << Input << ": " << Source.getError().message() << '\n';
    return 2;
  }

  clang::FrontEndOptions Options;
  Options.Triple = GetNormalizedTripleStr(Chip, Wide);
  Options.LanguageVersion = Version;
  Options.OptLevel = OptLevel;
  Options.UnsafeMath = UnsafeMath;
  Options.DebugInfo = DebugInfo;
  Options.Definitions = Definitions;
  Options.IncludeFolders = IncludeFolders;

  KContext Context;
  clang::FrontEnd FrontEnd(Options, Context, outs());
  auto Module = FrontEnd.compile(MemoryBufferRef((*Source)->getBuffer(), "k"));
  if (!Module)
    return 1;
  if (Lower) {
    KGPU::lowerBuiltins(*Module, {UnsafeMath});
    KGPU::linkBuiltinLibrary(*Module);
  }
  outs() << *Module;
  return KGPU::verifyModule(*Module, &outs()) ? 3 : 0;
}
