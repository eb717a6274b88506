//===- CapturedErrors.cpp - Capture LLVM's standard error stream ----------===//

#include "Support/CapturedErrors.h"

using namespace llvm;

static thread_local raw_fd_ostream *Current = nullptr;

CapturedErrors::CapturedErrors(raw_ostream &Log)
    : raw_fd_ostream(/*fd=*/-1, /*shouldClose=*/false, /*unbuffered=*/true),
      Log(Log) {
  Current = this;
}

CapturedErrors::~CapturedErrors() { abandon(); }

void CapturedErrors::abandon() { Current = nullptr; }

raw_fd_ostream *CapturedErrors::getCurrent() { return Current; }
