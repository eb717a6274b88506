//===- SourceComments.h - Source lines above the machine code ---*- C++ -*-===//

#ifndef KCLC_REPORTS_SOURCECOMMENTS_H
#define KCLC_REPORTS_SOURCECOMMENTS_H

#include "Formats/ObjectFormat.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/MemoryBuffer.h"
#include <map>
#include <vector>

namespace llvm {
class raw_ostream;

class SourceComments {
public:
  /// \p Section is the object's section of source lines, or empty.
  explicit SourceComments(ArrayRef<uint8_t> Section);

  /// Writes the comment that belongs above instruction \p Index, if it has one.
  void print(raw_ostream &OS, uint32_t Index);

private:
  void printLine(raw_ostream &OS, StringRef Path,
                 const KGPUSrcCodeMapEntry &Entry);
  bool open(raw_ostream &OS, StringRef Path);

  std::map<uint32_t, KGPUSrcCodeMapEntry> Entries;
  std::vector<StringRef> Paths;
  /// The file of the last comment; the next one mostly needs it again.
  StringRef OpenPath;
  std::unique_ptr<MemoryBuffer> Contents;
  SmallVector<StringRef, 64> Lines;
};

} // namespace llvm

#endif // KCLC_REPORTS_SOURCECOMMENTS_H
