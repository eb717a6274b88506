//===- ProgramObject.h - Build a program object -----------------*- C++ -*-===//
//
// The encoder can fill the sections in any order: write() computes their
// offsets at the end.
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

  /// Appends an entry.
  template <typename T> void add(KGPU_SECT_TYPE Type, const T &Record) {
    Sections[Type].Bytes += KGPUObj::bytesOf(Record);
    ++Sections[Type].Count;
  }
  /// Appends an entry, and makes its size that of all entries.
  void addWords(KGPU_SECT_TYPE Type, llvm::ArrayRef<uint32_t> Words);
  /// Replaces the section with a single entry.
  void setSingleEntry(KGPU_SECT_TYPE Type, std::string Bytes);

  /// Returns the header, with the hash, the section table and the data. The
  /// caller has to delete[] the result. \p Size is set to its size in bytes.
  char *write(unsigned &Size);

private:
  std::array<Section, SECT_COUNT> Sections;
};

/// Returns the checksum that the driver uses to recognise code that it has
/// already uploaded. \p Code must contain an instruction.
uint32_t getHWCodeCRC(llvm::ArrayRef<char> Code);

#endif // KCLC_FORMATS_PROGRAMOBJECT_H
