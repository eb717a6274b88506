//===- CapturedErrors.h - Capture LLVM's standard error stream ------------===//

#ifndef KCLC_SUPPORT_CAPTUREDERRORS_H
#define KCLC_SUPPORT_CAPTUREDERRORS_H

#include "llvm/Support/raw_ostream.h"

namespace llvm {

/// While it exists, the output of this thread to llvm::errs() goes to \p Log.
/// Only works in the shared library (Interface/Library/StandardError.cpp).
class CapturedErrors : public raw_fd_ostream {
public:
  explicit CapturedErrors(raw_ostream &Log);
  ~CapturedErrors() override;

  /// Returns null if there is none.
  static raw_fd_ostream *getCurrent();
  /// Ends a capture whose destructor was skipped by an internal error.
  static void abandon();

private:
  void write_impl(const char *Text, size_t Size) override {
    Log.write(Text, Size);
  }
  raw_ostream &Log;
};

} // namespace llvm

#endif // KCLC_SUPPORT_CAPTUREDERRORS_H
