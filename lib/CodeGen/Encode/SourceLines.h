//===- SourceLines.h - Map instructions to source lines ---------*- C++ -*-===//
//
// Collects the source location of each instruction while functions are encoded,
// and writes them to a section of the program object, from which the
// disassembler prints the source lines. The section only has entries for
// instructions at which the location changes, or at which a function starts.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_SOURCELINES_H
#define KCLC_CODEGEN_ENCODE_SOURCELINES_H

#include "llvm/IR/DebugLoc.h"
#include <string>
#include <vector>

namespace llvm {

class KGPUSourceLines {
public:
  /// Makes record() add an entry for the next instruction in any case.
  void startFunction() { HasPrevious = false; }
  /// Adds an entry for the instruction at \p PC if \p Loc differs from the
  /// location before it. Line 0 counts as the same location.
  void record(unsigned PC, const DebugLoc &Loc);
  /// Removes the entry of a function without any locations.
  void endFunction();

  /// Returns the contents of the section; empty if there are no entries.
  std::string getSection() const;

private:
  struct Entry {
    unsigned PC;
    int32_t File; ///< -1 without location.
    bool Inlined;
    uint32_t Line, Column;
  };
  int32_t getFileIndex(const DebugLoc &Loc);

  std::vector<Entry> Entries;
  size_t FunctionStart = 0;
  std::vector<std::string> Files;
  DebugLoc Previous;
  bool HasPrevious = false;
};

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SOURCELINES_H
