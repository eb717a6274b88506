//===- Listing.cpp - Disassemble a program with source lines --------------===//

#include "Reports/Listing.h"
#include "Chip/ChipID.h"
#include "Disassembler/Disassembler.h"
#include "Formats/InstructionWord.h"
#include "Formats/ObjectFormat.h"
#include "Formats/ObjectSections.h"
#include "Support/Recovery.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include "llvm/Support/raw_ostream.h"
#include <map>
#include <vector>

using namespace llvm;

namespace {
/// Prints the source line of an instruction as a comment above it.
class SourceComments {
public:
  /// \p Section is the object's section of source positions, or empty.
  explicit SourceComments(ArrayRef<uint8_t> Section);

  /// Prints the comment for instruction \p Index, if the section has an entry
  /// for it.
  void print(raw_ostream &OS, uint32_t Index);

private:
  void printLine(raw_ostream &OS, StringRef Path,
                 const KGPUSrcCodeMapEntry &Entry);
  bool open(raw_ostream &OS, StringRef Path);

  std::map<uint32_t, KGPUSrcCodeMapEntry> Entries;
  std::vector<StringRef> Paths;
  /// The source file of the last comment, since the next one is usually from
  /// the same file.
  StringRef OpenPath;
  std::unique_ptr<MemoryBuffer> Contents;
  SmallVector<StringRef, 64> Lines;
};
} // namespace

//===----------------------------------------------------------------------===//
// Source lines
//===----------------------------------------------------------------------===//

SourceComments::SourceComments(ArrayRef<uint8_t> Section) {
  const auto *Counts = recordAt<KGPUObj::u32>(Section, 0, 2);
  if (!Counts)
    return;
  const uint32_t NumFiles = Counts[0], NumEntries = Counts[1];
  const size_t FilesOffset = 2 * sizeof(KGPUObj::u32) +
                             size_t(NumEntries) * sizeof(KGPUSrcCodeMapEntry);
  const auto *Map = recordAt<KGPUSrcCodeMapEntry>(
      Section, 2 * sizeof(KGPUObj::u32), NumEntries);
  const auto *Files =
      recordAt<KGPUSrcCodeFilePath>(Section, FilesOffset, NumFiles);
  if (!Map || !Files)
    return;
  // Before any allocation, since a failed assertion ends the request.
  for (uint32_t I = 0; I < NumFiles; ++I)
    KCLC_ASSERT(I == Files[I].Index &&
                "FileID does not match vector insertion point");
  for (uint32_t I = 0; I < NumEntries; ++I)
    Entries[Map[I].PC] = Map[I];
  for (uint32_t I = 0; I < NumFiles; ++I) {
    const StringRef Path(Files[I].Path, sizeof(Files[I].Path));
    Paths.push_back(Path.take_until([](char C) { return !C; }));
  }
}

void SourceComments::print(raw_ostream &OS, uint32_t Index) {
  constexpr uint32_t Unknown = 0xFFFFFFFF;
  const auto Found = Entries.find(Index);
  if (Found == Entries.end())
    return;
  const KGPUSrcCodeMapEntry &Entry = Found->second;
  const bool IsKnown = Entry.FileIndex < Paths.size();
  if (Index == 0 && Entry.FileIndex == Unknown)
    return;
  OS << "\n// " << (Entry.Inlined ? "[inlined] " : "");
  OS << (IsKnown ? sys::path::filename(Paths[Entry.FileIndex])
                 : "Unknown src code");
  if (IsKnown || Entry.Line)
    OS << ':' << Entry.Line;
  if (Entry.Column)
    OS << ':' << Entry.Column;
  if (IsKnown)
    printLine(OS, Paths[Entry.FileIndex], Entry);
  else
    OS << '\n';
}

/// Reads the file \p Path, unless it was read last. If it can't be opened,
/// prints that in the comment and returns false.
bool SourceComments::open(raw_ostream &OS, StringRef Path) {
  if (Path != OpenPath) {
    OpenPath = Path;
    Contents.reset();
    Lines.clear();
  }
  if (Contents)
    return true;
  sys::fs::file_status Status;
  std::error_code Error = sys::fs::status(Path, Status);
  // Reading a device or a pipe may never end.
  if (!Error && !sys::fs::is_regular_file(Status))
    Error = std::make_error_code(std::errc::invalid_argument);
  if (!Error) {
    auto File = MemoryBuffer::getFile(Path);
    Error = File.getError();
    if (File)
      Contents = std::move(*File);
  }
  if (!Contents) {
    OS << "Could not open source file\n";
    return false;
  }
  Contents->getBuffer().split(Lines, '\n');
  return true;
}

void SourceComments::printLine(raw_ostream &OS, StringRef Path,
                               const KGPUSrcCodeMapEntry &Entry) {
  OS << "\n// ";
  if (!open(OS, Path))
    return;
  if (Entry.Line - 1 >= Lines.size()) {
    OS << "debug info does not match source file (would overflow)\n";
    return;
  }
  OS << Lines[Entry.Line - 1].trim("\r\n");
  constexpr uint32_t MaxColumn = 1 << 16; // Larger columns are implausible.
  if (Entry.Column && Entry.Column <= MaxColumn)
    (OS << "\n// ").indent(Entry.Column - 1) << '^';
  OS << '\n';
}

//===----------------------------------------------------------------------===//
// Listing
//===----------------------------------------------------------------------===//

/// Returns the EncodingGeneration of a chip. In the numbered families, the core
/// is the generation's encoding plus 3.
static unsigned getGeneration(uint32_t Target) {
  const unsigned Core = KGPUChipID::core(E_KGPU_ASICCHIPID(Target));
  return Core == KGPUChipID::Mk5FamilyLetter   ? Mk5
         : Core == KGPUChipID::Mk6FamilyLetter ? Mk6
                                               : Core - 3;
}

std::string dumpOBJToASM(const clcifOBJBufType &Object, uint32_t Target) {
  const ArrayRef<uint8_t> Bytes = getObjectBytes(Object);
  const Optional<ObjectSection> Code = findSection(Bytes, SECT_HW_CODE);
  if (!Code || !Code->Count)
    return "Error disassembling, could not find machine code section";
  const Optional<ObjectSection> Source =
      findSection(Bytes, SECT_SRC_CODE_INTERLEAVE);
  SourceComments Comments(Source && Source->Count ? Source->Bytes : None);

  const unsigned Generation = getGeneration(Target);
  std::string Text;
  raw_string_ostream OS(Text);
  OS.SetBufferSize(1 << 12); // The text consists of many small pieces.
  const uint32_t Count =
      std::min<size_t>(Code->Count, Code->Bytes.size() / sizeof(uint64_t));
  for (uint32_t I = 0; I < Count; ++I) {
    const uint64_t Word =
        support::endian::read64le(&Code->Bytes[I * sizeof(uint64_t)]);
    Comments.print(OS, I);
    for (uint32_t Digits = 1000; Digits > std::max(I, 1u); Digits /= 10)
      OS << '0';
    OS << I << '[' << format_hex_no_prefix(Word >> 32, 8) << "x_"
       << format_hex_no_prefix(uint32_t(Word), 8) << "x] ";
    dump_instrs(Word, Generation, OS);
    OS << '\n';
  }
  OS.flush();
  return Text;
}
