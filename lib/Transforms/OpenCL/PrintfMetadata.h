//===- PrintfMetadata.h - Describe printf calls for the host ----*- C++ -*-===//
//
// When a kernel calls printf, it writes a record to a buffer: the index of the
// call, and the values of its arguments, except for most constants. The host
// prints the text later. For that, this writes a table of the calls. An entry
// has the format string, these constants, and the types of the other arguments.
// CLPrintf, the printer on the host, reads it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_OPENCL_PRINTFMETADATA_H
#define KCLC_TRANSFORMS_OPENCL_PRINTFMETADATA_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/ValueHandle.h"
#include <string>

namespace llvm {
class CallInst;

/// Writes the table of printf calls.
class PrintfMetadataWriter {
public:
  /// The index of a call in the table, and the contents of the records that the
  /// kernel writes for it.
  struct Call {
    uint32_t Index;
    uint32_t RecordSize = sizeof(Index);
    struct Argument {
      WeakTrackingVH V; ///< Follows replacements of calls.
      bool IsText;      ///< The record contains its characters.
    };
    SmallVector<Argument, 8> RuntimeArguments;
  };

  explicit PrintfMetadataWriter(std::string &Metadata);

  /// Adds the entry of \p Printf. Returns None if the type of an argument can't
  /// be printed.
  Optional<Call> add(const CallInst &Printf);

private:
  std::string &Metadata;
};

} // namespace llvm

#endif // KCLC_TRANSFORMS_OPENCL_PRINTFMETADATA_H
