//===- ScriptTables.h - Globals and functions of a script -------*- C++ -*-===//
//
// Runtimes of compute scripts add tables to a program: of the script's global
// variables, and of the functions that an application may call.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_REPORTS_SCRIPTTABLES_H
#define KCLC_REPORTS_SCRIPTTABLES_H

#include "llvm/ADT/SmallVector.h"
#include <cstdint>

struct _cl_compiler_rs_globals;
struct _cl_compiler_rs_kernel_info;

namespace llvm {
class raw_ostream;
}

class ScriptTables {
public:
  /// Without tables where \p Tables is null.
  explicit ScriptTables(const _cl_compiler_rs_globals *Tables);

  void print(llvm::raw_ostream &OS) const;
  /// The globals of a kernel, a bit for each.
  void printAccesses(llvm::raw_ostream &OS,
                     llvm::ArrayRef<uint32_t> Words) const;
  static void printLaunch(llvm::raw_ostream &OS,
                          const _cl_compiler_rs_kernel_info &Info,
                          uint32_t NumArgs);

private:
  using Entries = llvm::SmallVector<const uint8_t *, 8>;
  void printGlobal(llvm::raw_ostream &OS, const uint8_t *Global) const;

  bool HasFunctions = false, HasGlobals = false;
  Entries Functions, Globals;
};

#endif // KCLC_REPORTS_SCRIPTTABLES_H
