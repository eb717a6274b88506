//===- MetadataRecord.h - Read records from module constants ----*- C++ -*-===//

#ifndef KCLC_CODEGEN_ENCODE_SECTIONS_METADATARECORD_H
#define KCLC_CODEGEN_ENCODE_SECTIONS_METADATARECORD_H

#include "Formats/ObjectFormat.h"
#include "Support/Recovery.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class Constant;

using RecordWords = SmallVector<uint32_t, 8>;

/// Returns the first \p NumWords words of \p C, padded with zeros. Returns none
/// if \p C is null, or no constant that producers of modules use for records.
Optional<RecordWords> getFromConstant(const Constant *C, unsigned NumWords);

/// Converts \p Words to a record of the object format, which has the same size.
template <typename Record> Record toRecord(const RecordWords &Words) {
  static_assert(alignof(Record) == 1, "records of an object are unaligned");
  KCLC_ASSERT(Words.size() * sizeof(uint32_t) == sizeof(Record));
  Record R;
  llvm::copy(Words, reinterpret_cast<KGPUObj::u32 *>(&R));
  return R;
}

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_SECTIONS_METADATARECORD_H
