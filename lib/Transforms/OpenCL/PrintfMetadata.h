//===- PrintfMetadata.h - Encode printf calls for the host ------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_OPENCL_PRINTFMETADATA_H
#define KCLC_TRANSFORMS_OPENCL_PRINTFMETADATA_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/ValueHandle.h"
#include <string>

namespace llvm {
class CallInst;

/// Writes the metadata that CLPrintf decodes.
class PrintfMetadataWriter {
public:
  /// The index of a call, and what its records contain.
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
