//===- BackEnd.h - Compile a linked module to a program object --*- C++ -*-===//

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

  /// Frees the objects of a compile that an internal error has ended. If the
  /// error may have left them inconsistent, \p IsWhole has to be false, and
  /// they are leaked.
  void releaseObjects(bool IsWhole) {
    if (IsWhole)
      Objects.clear();
    else
      Objects.abandon();
  }

  BackEndOptions Options;
  /// Written to the program object. The host needs it to format the output of
  /// printf.
  std::string PrintfMetadata;

private:
  std::unique_ptr<KGPUTargetMachine> createTargetMachine(const Module &M);
  /// Returns the pipeline for \p M, which may be a cached one; null if the
  /// target is invalid.
  TargetPipeline *findPipeline(const Module &M);
  int reportStatus(const Module &M, const KGPUTargetMachine &TM,
                   const char *Output);
  int generateCode(Module &M, TargetPipeline &Pipeline, char *&Output,
                   unsigned &Size);

  RequestObjects Objects;
};

} // namespace llvm

#endif // KCLC_DRIVER_GENERATE_BACKEND_H
