//===- ObjectSections.cpp - Read sections of a program object -------------===//

#include "Formats/ObjectSections.h"

using namespace llvm;

Optional<ObjectSection> findSection(ArrayRef<uint8_t> Object,
                                    KGPU_SECT_TYPE Type) {
  const auto *Header = recordAt<KGPUObjHeader>(Object, 0);
  if (!Header || Type >= Header->SectionCount)
    return None;
  const auto *Entry = recordAt<KGPUSectTable>(
      Object,
      Header->SectionTableOffset + sizeof(KGPUSectTable) * uint64_t(Type));
  if (!Entry || !recordAt<uint8_t>(Object, Entry->SectOffset, Entry->SectSize))
    return None;
  return ObjectSection{Object.slice(Entry->SectOffset, Entry->SectSize),
                       Entry->SectOffset, Entry->EntryCount, Entry->EntrySize};
}

bool hasCompleteSections(ArrayRef<uint8_t> Object) {
  const auto *Header = recordAt<KGPUObjHeader>(Object, 0);
  for (uint32_t I = 0; Header && I != Header->SectionCount; ++I)
    if (!findSection(Object, KGPU_SECT_TYPE(I)))
      return false;
  return Header;
}

size_t getObjectEnd(ArrayRef<uint8_t> Object) {
  const auto *Header = recordAt<KGPUObjHeader>(Object, 0);
  if (!Header)
    return Object.size();
  size_t End = Header->SectionTableOffset +
               sizeof(KGPUSectTable) * size_t(Header->SectionCount);
  for (uint32_t I = 0; I != Header->SectionCount; ++I) {
    const auto Section = findSection(Object, KGPU_SECT_TYPE(I));
    if (!Section)
      return Object.size();
    End = std::max(End, Section->Offset + Section->Bytes.size());
  }
  return std::min(End, Object.size());
}

uint32_t getEffectiveVersion(const KGPUObjHeader &Header) {
  // Versions up to 30 don't include the increment.
  return Header.FormatVersion <= 30
             ? uint32_t(Header.FormatVersion)
             : Header.FormatVersion + Header.VersionIncrement;
}
