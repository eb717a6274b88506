//===- BackEnd.h - A linked module to a program object ----------*- C++ -*-===//

#ifndef KCLC_DRIVER_BACKEND_H
#define KCLC_DRIVER_BACKEND_H

#include "Driver/BackEndOptions.h"
#include "Support/RequestObjects.h"

namespace llvm {
class KGPUTargetMachine;
class Module;

/// Returns memory of that many bytes, which the caller of the back end owns.
using ObjectAllocator = char *(*)(unsigned);

class llclib {
public:
  /// The caller's result codes.
  enum Result : int {
    Success = 0,
    NoTarget = 1,
    BadOptLevel = 2,
    BadBitcode = 3,
    InterpretationFailed = 4,
    OutOfRegisters = 6,
    UnsupportedInstructions = 7
  };

  explicit llclib(std::string TargetName);

  /// Compiles \p M, whose context must be a KContext. On success \p Output
  /// holds the program object, made by new char[].
  Result Compile(Module &M, char *&Output, unsigned &Size);

  BackEndOptions Options;

private:
  KGPUTargetMachine *createTargetMachine(const Module &M);
  void prepareIR(Module &M, KGPUTargetMachine &TM);
  Result generateCode(Module &M, KGPUTargetMachine &TM, char *&Output,
                      unsigned &Size);

  RequestObjects Objects;
};

} // namespace llvm

#endif // KCLC_DRIVER_BACKEND_H
