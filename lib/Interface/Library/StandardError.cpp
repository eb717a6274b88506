//===- StandardError.cpp - Redirect llvm::errs() and llvm::outs() ---------===//
//
// The standard streams belong to the application. The linker sends all calls of
// llvm::errs() and llvm::outs() here.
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

raw_fd_ostream &wrappedOutput() __asm__("__wrap__ZN4llvm4outsEv");

raw_fd_ostream &wrappedOutput() { return wrappedErrors(); }
