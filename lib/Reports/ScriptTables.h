//===- ScriptTables.h - Print the tables of a compute script ----*- C++ -*-===//
//
// Runtimes of compute scripts add two tables to a program: the global variables
// of the script, and the functions that an application can call.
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
  /// \p Tables is null if the program has none.
  explicit ScriptTables(const _cl_compiler_rs_globals *Tables);

  void print(llvm::raw_ostream &OS) const;
  /// Prints the globals that a kernel accesses. \p Words has one bit for each
  /// global.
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
