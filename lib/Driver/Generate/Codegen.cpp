//===- Codegen.cpp - Generate the code of a linked program ----------------===//

#include "Chip/TargetTriple.h"
#include "Driver/Generate/BackEnd.h"
#include "Driver/Instance.h"
#include "llvm/IR/Module.h"

using namespace clang;
using namespace llvm;

clanglib::CompileStatus clanglib::Codegen(Module &M, char *&Object,
                                          unsigned &Size) {
  const bool Is64 = is64BitGPUTriple(Triple(M.getTargetTriple()));
  auto &BackEnd =
      Objects.make<llclib>(Is64 ? "kgpu_64" : "kgpu", Options.BackEnd);
  BackEnd.Options[OPT_OPT_LEVEL] = Options.OptLevel;
  BackEnd.Options.Log = BuildLog;
  BackEnd.PrintfMetadata = PrintfMetadata;
  int Result = BackEnd.Compile(M, Object, Size);
  Objects.release(&BackEnd);
  switch (Result) {
  case LLC_RESULT_SUCCESS:
    return Success;
  case LLC_RESULT_NO_TARGET:
    return NoTarget;
  case LLC_RESULT_BAD_OPT_LEVEL:
    return BadOptLevel;
  case LLC_RESULT_INTERPRETATION_FAILED:
    return InterpretationFailure;
  default:
    return CodegenFailure;
  }
}
