//===- BackEnd.h - A linked module to a program object ----------*- C++ -*-===//

#ifndef KCLC_DRIVER_GENERATE_BACKEND_H
#define KCLC_DRIVER_GENERATE_BACKEND_H

#include "Driver/Options/BackEndOptions.h"
#include "Support/RequestObjects.h"

namespace llvm {
class TargetPipeline;
class KGPUTargetMachine;
class Module;

class llclib {
public:
  explicit llclib(std::string TargetName, BackEndOptions Options = {});

  /// Compiles \p M and returns one of the LLC_RESULT codes. \p Output
  /// receives the program object, made by new char[], or null when there is
  /// none.
  int Compile(Module &M, char *&Output, unsigned &Size);

  /// Frees what a compile has left behind that an internal error ended; forgets
  /// it if that was in the middle of a change.
  void releaseObjects(bool IsWhole) {
    if (IsWhole)
      Objects.clear();
    else
      Objects.abandon();
  }

  BackEndOptions Options;
  /// Goes into the program object, for decoding what the kernels print.
  std::string PrintfMetadata;

private:
  std::unique_ptr<KGPUTargetMachine> createTargetMachine(const Module &M);
  /// Made for the module, or for one that needed the same.
  TargetPipeline *findPipeline(const Module &M);
  int reportStatus(const Module &M, const KGPUTargetMachine &TM,
                   const char *Output);
  int generateCode(Module &M, TargetPipeline &Pipeline, char *&Output,
                   unsigned &Size);

  RequestObjects Objects;
};

} // namespace llvm

#endif // KCLC_DRIVER_GENERATE_BACKEND_H
