//===- LineTable.h - Map instructions to source lines -----------*- C++ -*-===//

#ifndef KCLC_TEST_TOOLS_LINETABLE_H
#define KCLC_TEST_TOOLS_LINETABLE_H

#include "Formats/ObjectFormat.h"
#include "kclc/program.h"
#include "llvm/ADT/ArrayRef.h"

/// The source lines of a program, which has them if it was compiled and linked
/// with debug information. It has to outlive the table.
class LineTable {
public:
  using Line =
      std::pair<uint32_t, uint32_t>; ///< Index of the file, line number.
  /// Instructions that the compiler has added.
  static constexpr Line None = {~0u, 0};

  explicit LineTable(const _cl_compiler_program &Program);

  /// Returns the line of the instruction with this index.
  Line find(uint32_t Position) const;

  /// Prints the name of the file, the number of the line and its text.
  void print(llvm::raw_ostream &OS, Line L) const;

private:
  llvm::ArrayRef<KGPUSrcCodeMapEntry> Entries;
  llvm::ArrayRef<KGPUSrcCodeFilePath> Files;
};

#endif // KCLC_TEST_TOOLS_LINETABLE_H
