//===- KeptModule.h - From a compile to the next link -----------*- C++ -*-===//
//
// Most programs are linked right after they were compiled. The instance keeps
// the last module it compiled, with its context, so that the link need not read
// it from its bitcode.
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
  /// Of the bitcode; the module takes some twenty times as much.
  static constexpr size_t LargestSize = 1 << 16;

  /// Its context follows when the request ends.
  void keep(std::unique_ptr<llvm::Module> M);
  /// Frees \p C unless it is that of the module.
  void keepContext(std::unique_ptr<llvm::KContext> C);
  void reset();

  /// By which a handle names the module; never that of another one. 0 without
  /// a module.
  uint64_t getNumber() const { return Compiled ? Number : 0; }

  /// The module, whose context replaces \p C; null if it isn't \p Wanted.
  std::unique_ptr<llvm::Module> take(uint64_t Wanted,
                                     std::unique_ptr<llvm::KContext> &C);

private:
  std::unique_ptr<llvm::KContext> Context; ///< outlives the module
  std::unique_ptr<llvm::Module> Compiled;
  uint64_t Number = 0;
};

} // namespace clang

#endif // KCLC_DRIVER_KEPTMODULE_H
