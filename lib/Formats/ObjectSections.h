//===- ObjectSections.h - Finding things in a stored program object -------===//
//
// Objects come from files and callers: any byte of them may be wrong. Whoever
// reads one gets its records from here, never by pointer arithmetic of its own.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FORMATS_OBJECTSECTIONS_H
#define KCLC_FORMATS_OBJECTSECTIONS_H

#include "Formats/ObjectFormat.h"
#include "kclc/program.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/Optional.h"

/// The \p Count records of type T at \p Offset; null when they do not lie
/// wholly inside \p Bytes. T is unaligned, as all records of ObjectFormat.h.
template <typename T>
const T *recordAt(llvm::ArrayRef<uint8_t> Bytes, uint64_t Offset,
                  uint64_t Count = 1) {
  static_assert(alignof(T) == 1, "records of an object are unaligned");
  if (Offset > Bytes.size() || Count > (Bytes.size() - Offset) / sizeof(T))
    return nullptr;
  return reinterpret_cast<const T *>(Bytes.data() + Offset);
}

inline llvm::ArrayRef<uint8_t> getObjectBytes(const clcifOBJBufType &Object) {
  return {reinterpret_cast<const uint8_t *>(Object.data), Object.size};
}

struct ObjectSection {
  llvm::ArrayRef<uint8_t> Bytes;
  uint32_t Offset; ///< from the start of the object
  uint32_t Count;  ///< items, as the section's table entry gives them
  uint32_t EntrySize;
};

/// None when the object has no such section or it does not lie inside.
llvm::Optional<ObjectSection> findSection(llvm::ArrayRef<uint8_t> Object,
                                          KGPU_SECT_TYPE Type);

/// Whether all sections lie inside. Those of an object that was cut off don't.
bool hasWholeSections(llvm::ArrayRef<uint8_t> Object);

/// Where the last section ends. An object that lies in a file or a buffer that
/// is too large ends there, too; one that was cut off ends with \p Object.
size_t getWholeSize(llvm::ArrayRef<uint8_t> Object);

/// The version that the layout of the program section follows.
uint32_t getEffectiveVersion(const KGPUObjHeader &Header);

#endif // KCLC_FORMATS_OBJECTSECTIONS_H
