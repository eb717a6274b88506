//===- ObjectSections.h - Read sections of a program object -----*- C++ -*-===//
//
// Objects come from files and applications, so that any byte may be corrupt.
// These functions check all bounds; code that reads an object must not use
// pointer arithmetic.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FORMATS_OBJECTSECTIONS_H
#define KCLC_FORMATS_OBJECTSECTIONS_H

#include "Formats/ObjectFormat.h"
#include "kclc/program.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/Optional.h"

/// Returns \p Count records of type T at \p Offset, or null unless all of them
/// are inside \p Bytes. T is unaligned, like all records in ObjectFormat.h.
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
  uint32_t Offset; ///< From the start of the object.
  uint32_t Count;  ///< Number of entries, from the section table.
  uint32_t EntrySize;
};

/// Returns None if the object has no such section, or only a part of it.
llvm::Optional<ObjectSection> findSection(llvm::ArrayRef<uint8_t> Object,
                                          KGPU_SECT_TYPE Type);

/// Whether the object contains all of its sections. A truncated one doesn't.
bool hasCompleteSections(llvm::ArrayRef<uint8_t> Object);

/// Returns the end of the last section, since the buffer or file may be larger
/// than the object. Returns the size of \p Object if it is truncated.
size_t getObjectEnd(llvm::ArrayRef<uint8_t> Object);

/// Returns the version that determines the layout of the program section.
uint32_t getEffectiveVersion(const KGPUObjHeader &Header);

#endif // KCLC_FORMATS_OBJECTSECTIONS_H
