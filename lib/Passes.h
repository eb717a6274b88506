//===- Passes.h - How the file of a pass registers it -----------*- C++ -*-===//
//
// The file of a pass includes this one and registers the class by the macro, so
// that its name works in `kclc-opt -run=`, `kclc-llc -run-pass=` and
// `-print-after=`.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PASSES_H
#define KCLC_PASSES_H

#include "llvm/Pass.h"

// LLVM's macros define initialize<Class>Pass and leave the declaration to a
// header. Here they declare it, too: a header with all of them would build
// every pass anew for each row that Passes.def gets.
#undef INITIALIZE_PASS_BEGIN
#define INITIALIZE_PASS_BEGIN(CLASS, ARG, NAME, CFG_ONLY, ANALYSIS)            \
  namespace llvm {                                                             \
  void initialize##CLASS##Pass(PassRegistry &);                                \
  }                                                                            \
  static void *initialize##CLASS##PassOnce(PassRegistry &Registry) {

#undef INITIALIZE_PASS
#define INITIALIZE_PASS(CLASS, ARG, NAME, CFG_ONLY, ANALYSIS)                  \
  INITIALIZE_PASS_BEGIN(CLASS, ARG, NAME, CFG_ONLY, ANALYSIS)                  \
  INITIALIZE_PASS_END(CLASS, ARG, NAME, CFG_ONLY, ANALYSIS)

#endif // KCLC_PASSES_H
