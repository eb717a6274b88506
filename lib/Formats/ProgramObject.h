//===- ProgramObject.h - A program object while it is being written -------===//
//
// Each part of the encoder fills the sections that it knows about, in any
// order. Offsets exist only once the object is laid out, so that no step has to
// know the size of another one's data in advance.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FORMATS_PROGRAMOBJECT_H
#define KCLC_FORMATS_PROGRAMOBJECT_H

#include "Formats/ObjectFormat.h"
#include "llvm/ADT/ArrayRef.h"
#include <array>
#include <string>

class KGPUProgramObject {
public:
  struct Section {
    std::string Bytes;
    uint32_t Count = 0;
    uint32_t EntrySize = 0;
  };

  KGPUProgramObject();

  KGPUObjHeader Header = {};
  Section &operator[](KGPU_SECT_TYPE Type) { return Sections[Type]; }

  /// Appends one entry.
  template <typename T> void add(KGPU_SECT_TYPE Type, const T &Record) {
    Sections[Type].Bytes += KGPUObj::bytesOf(Record);
    ++Sections[Type].Count;
  }
  /// Appends one entry, whose size is that of all entries.
  void addWords(KGPU_SECT_TYPE Type, llvm::ArrayRef<uint32_t> Words);
  /// Makes \p Bytes the section's only entry.
  void setWhole(KGPU_SECT_TYPE Type, std::string Bytes);

  /// Header, section table and data, with the hash in the header. Made by
  /// new char[]; \p Size receives the bytes.
  char *write(unsigned &Size);

private:
  std::array<Section, SECT_COUNT> Sections;
};

/// The checksum by which the driver recognises code that it has already
/// uploaded. At least one instruction.
uint32_t getHWCodeCRC(llvm::ArrayRef<char> Code);

#endif // KCLC_FORMATS_PROGRAMOBJECT_H
