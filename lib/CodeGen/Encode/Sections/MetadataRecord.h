//===- MetadataRecord.h - Records that the module carries as constants ----===//

#ifndef KCLC_CODEGEN_ENCODE_SECTIONS_METADATARECORD_H
#define KCLC_CODEGEN_ENCODE_SECTIONS_METADATARECORD_H

#include "Formats/ObjectFormat.h"
#include "Support/Recovery.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class Constant;

using RecordWords = SmallVector<uint32_t, 8>;

/// The first \p NumWords words of \p C, zeros behind its end. None when it is
/// null or has a form that no producer uses.
Optional<RecordWords> getFromConstant(const Constant *C, unsigned NumWords);

/// Words as a record of the object format, which \p Words fills.
template <typename Record> Record toRecord(const RecordWords &Words) {
  static_assert(alignof(Record) == 1, "records of an object are unaligned");
  KCLC_ASSERT(Words.size() * sizeof(uint32_t) == sizeof(Record));
  Record R;
  llvm::copy(Words, reinterpret_cast<KGPUObj::u32 *>(&R));
  return R;
}

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_METADATARECORD_H
