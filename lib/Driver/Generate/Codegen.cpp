//===- Codegen.cpp - The last step of a link: call the back end -----------===//

#include "Chip/TargetTriple.h"
#include "Driver/Generate/BackEnd.h"
#include "Driver/Instance.h"
#include "llvm/IR/Module.h"

using namespace clang;
using namespace llvm;

static void setBackEndOptions(const BuildOptions &Options,
                              BackEndOptions &BackEnd) {
  BackEnd[OPT_CHIP_ID] = Options.Target;
  BackEnd[OPT_INTERPRET_OBJECT] = Options.InterpObj;
  BackEnd[OPT_SAFE_MODE_LATENCY] = Options.SafeModeLatency;
  BackEnd[OPT_DISABLE_SCHEDULER] = Options.NoScheduler;
  BackEnd[OPT_PREAMBLE] = Options.Preamble;
  BackEnd[OPT_REGISTER_FOOTPRINT] = Options.RegisterFootprint;
  BackEnd[OPT_VERIFY_ONLY] = Options.VerifyBitcodeOnly;
  BackEnd[OPT_OPT_LEVEL] = Options.OptLevel;
  BackEnd[OPT_DEBUG_INFO] = Options.KstrDebug;
  BackEnd[OPT_SINGLE_POOL_MODE] = int(Options.SinglePool);
  BackEnd[OPT_BINDLESS_MODE] = Options.BindlessMode;
  BackEnd[OPT_MIXED_PRECISION_MAD32] = Options.MixedPrecisionMad32;
  BackEnd[OPT_SCHED_RULE] = Options.SchedulingRule;
  BackEnd[OPT_DISABLE_LSR] = Options.NoLoopStrengthReduction;
  // These have an effect only on chips with what they need.
  for (unsigned Switch : {OPT_ALIAS_TP, OPT_FLAG_45, OPT_FLAG_51, OPT_FLAG_110,
                          OPT_FLAG_114, OPT_FLAG_117})
    BackEnd[Switch] = true;
}

clanglib::CompileStatus clanglib::Codegen(Module &M, char *&Object,
                                          unsigned &Size) {
  const bool Is64 = is64BitGPUTriple(Triple(M.getTargetTriple()));
  auto &BackEnd = Objects.make<llclib>(Is64 ? "kgpu_64" : "kgpu");
  setBackEndOptions(Options, BackEnd.Options);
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
