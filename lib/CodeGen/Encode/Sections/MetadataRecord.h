//===- MetadataRecord.h - Records that the module carries as constants ----===//

#ifndef KCLC_CODEGEN_ENCODE_SECTIONS_METADATARECORD_H
#define KCLC_CODEGEN_ENCODE_SECTIONS_METADATARECORD_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class Constant;

using RecordWords = SmallVector<uint32_t, 8>;

/// The first \p NumWords words of \p C, zeros behind its end. None when it is
/// null or has a form that no producer uses.
Optional<RecordWords> getFromConstant(const Constant *C, unsigned NumWords);

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_METADATARECORD_H
