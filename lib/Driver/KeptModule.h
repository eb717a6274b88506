//===- KeptModule.h - Keep a compiled module for the next link --*- C++ -*-===//
//
// Most programs are linked right after they have been compiled. Each instance
// therefore keeps the last module that it compiled, unless it is large, with
// its context, so that the link doesn't have to read the bitcode.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DRIVER_KEPTMODULE_H
#define KCLC_DRIVER_KEPTMODULE_H

#include "IR/KContext.h"
#include "llvm/IR/Module.h"
#include <memory>

namespace clang {

class KeptModule {
public:
  /// The largest bitcode, in bytes, whose module is kept. The module needs
  /// about twenty times as much memory.
  static constexpr size_t MaxBitcodeSize = 1 << 16;

  /// Keeps \p M. Its context has to be passed to keepContext() at the end of
  /// the request.
  void keep(std::unique_ptr<llvm::Module> M);
  /// Keeps \p C if it is the context of the kept module, and frees it
  /// otherwise.
  void keepContext(std::unique_ptr<llvm::KContext> C);
  void reset();

  /// Returns a number that identifies the kept module in handles and is never
  /// reused; 0 if there is no module.
  uint64_t getNumber() const { return Compiled ? Number : 0; }

  /// Returns the module with the number \p RequestedNumber, and moves its
  /// context to \p C. Returns null if there is no such module.
  std::unique_ptr<llvm::Module> take(uint64_t RequestedNumber,
                                     std::unique_ptr<llvm::KContext> &C);

private:
  std::unique_ptr<llvm::KContext> Context; ///< Has to outlive the module.
  std::unique_ptr<llvm::Module> Compiled;
  uint64_t Number = 0;
};

} // namespace clang

#endif // KCLC_DRIVER_KEPTMODULE_H
