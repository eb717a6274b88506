//===- WriteFile.cpp - Write the files that developers request ------------===//

#include "Support/WriteFile.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

std::error_code llvm::writeFile(StringRef Name, StringRef Contents) {
  std::error_code Error;
  raw_fd_ostream File(Name, Error);
  if (Error)
    return Error;
  File << Contents;
  File.close();
  Error = File.error();
  File.clear_error();
  return Error;
}
