//===- StandardError.cpp - Redirect llvm::errs() --------------------------===//
//
// The standard error stream belongs to the application. The linker sends all
// calls of llvm::errs() here.
//
//===----------------------------------------------------------------------===//

#include "Support/CapturedErrors.h"

using namespace llvm;

raw_fd_ostream &realErrors() __asm__("__real__ZN4llvm4errsEv");
raw_fd_ostream &wrappedErrors() __asm__("__wrap__ZN4llvm4errsEv");

raw_fd_ostream &wrappedErrors() {
  raw_fd_ostream *Captured = CapturedErrors::getCurrent();
  return Captured ? *Captured : realErrors();
}
