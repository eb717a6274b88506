//===- SourceLines.h - Which source line each instruction comes from ------===//

#ifndef KCLC_CODEGEN_ENCODE_SOURCELINES_H
#define KCLC_CODEGEN_ENCODE_SOURCELINES_H

#include "llvm/IR/DebugLoc.h"
#include <string>
#include <vector>

namespace llvm {

class KGPUSourceLines {
public:
  /// Locations are noted where they change; every function starts afresh.
  void startFunction() { HasPrevious = false; }
  void record(unsigned PC, const DebugLoc &Loc);
  /// A function whose code has no location at all leaves no entry.
  void endFunction();

  /// The section that the disassembler reads; empty without entries.
  std::string getSection() const;

private:
  struct Entry {
    unsigned PC;
    int32_t File; ///< -1: no location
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
