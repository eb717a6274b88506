//===- SourceLines.h - Map instructions to source lines ---------*- C++ -*-===//

#ifndef KCLC_CODEGEN_ENCODE_SOURCELINES_H
#define KCLC_CODEGEN_ENCODE_SOURCELINES_H

#include "llvm/IR/DebugLoc.h"
#include <string>
#include <vector>

namespace llvm {

class KGPUSourceLines {
public:
  /// Only changes of the location are recorded, starting anew in every
  /// function.
  void startFunction() { HasPrevious = false; }
  void record(unsigned PC, const DebugLoc &Loc);
  /// Removes the entry of a function without any locations.
  void endFunction();

  /// Returns the section for the disassembler, which is empty without entries.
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
