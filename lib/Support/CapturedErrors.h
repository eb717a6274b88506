//===- CapturedErrors.h - What would go to standard error -------*- C++ -*-===//

#ifndef KCLC_SUPPORT_CAPTUREDERRORS_H
#define KCLC_SUPPORT_CAPTUREDERRORS_H

#include "llvm/Support/raw_ostream.h"

namespace llvm {

/// While it lives, \p Log receives what LLVM writes to the standard error
/// stream on this thread. Only the shared library can do that
/// (Interface/Library/StandardError.cpp).
class CapturedErrors : public raw_fd_ostream {
public:
  explicit CapturedErrors(raw_ostream &Log);
  ~CapturedErrors() override;

  /// Null when nothing is captured.
  static raw_fd_ostream *getCurrent();
  /// Ends what an internal error has jumped over.
  static void abandon();

private:
  void write_impl(const char *Text, size_t Size) override {
    Log.write(Text, Size);
  }
  raw_ostream &Log;
};

} // namespace llvm

#endif // KCLC_SUPPORT_CAPTUREDERRORS_H
