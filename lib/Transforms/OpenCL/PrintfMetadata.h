//===- PrintfMetadata.h - What the host knows about printf calls -*- C++ -*-==//

#ifndef KCLC_TRANSFORMS_OPENCL_PRINTFMETADATA_H
#define KCLC_TRANSFORMS_OPENCL_PRINTFMETADATA_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/ValueHandle.h"
#include <string>

namespace llvm {
class CallInst;

/// Writes the entries that CLPrintf reads.
class PrintfMetadataWriter {
public:
  struct Call {
    uint32_t Index;
    uint32_t RecordSize = sizeof(Index);
    struct Argument {
      WeakTrackingVH V; ///< also a call that has been replaced since
      bool IsText;      ///< its characters are the value
    };
    SmallVector<Argument, 8> RuntimeArguments;
  };

  explicit PrintfMetadataWriter(std::string &Metadata);

  /// None when the metadata has no room for the call, or an argument is of a
  /// type that cannot be printed.
  Optional<Call> add(const CallInst &Printf);

private:
  std::string &Metadata;
};

} // namespace llvm

#endif // KCLC_TRANSFORMS_OPENCL_PRINTFMETADATA_H
