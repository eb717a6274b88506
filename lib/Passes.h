//===- Passes.h - What INITIALIZE_PASS defines for each pass ----*- C++ -*-===//
//
// The file of a pass includes this one and registers the class by the macro, so
// that its name works in `kclc-opt -run=`, `kclc-llc -run-pass=` and
// `-print-after=`.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PASSES_H
#define KCLC_PASSES_H

#include "llvm/Pass.h"

namespace llvm {
#define KGPU_PASS(CLASS) void initialize##CLASS##Pass(PassRegistry &);
#include "Passes.def"
} // namespace llvm

#endif // KCLC_PASSES_H
