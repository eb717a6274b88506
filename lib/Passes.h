//===- Passes.h - Register passes -------------------------------*- C++ -*-===//
//
// Source files of passes include this header and register the class with
// INITIALIZE_PASS. With a row in Passes.def, that makes its name available to
// `kclc-opt -run=`, `kclc-llc -run-pass=` and `-print-after=`.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PASSES_H
#define KCLC_PASSES_H

#include "llvm/Pass.h"

// LLVM's macros define initialize<Class>Pass and expect a declaration in a
// header. These macros declare it, too: with a common header, every new row in
// Passes.def would recompile all passes.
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
