//===- SourceComments.cpp - Source lines above the machine code -----------===//

#include "Reports/SourceComments.h"
#include "Formats/ObjectSections.h"
#include "Support/Recovery.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/Path.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

SourceComments::SourceComments(ArrayRef<uint8_t> Section) {
  const auto *Counts = recordAt<KGPUObj::u32>(Section, 0, 2);
  if (!Counts)
    return;
  const uint32_t NumFiles = Counts[0], NumEntries = Counts[1];
  const size_t FilesAt = 2 * sizeof(KGPUObj::u32) +
                         size_t(NumEntries) * sizeof(KGPUSrcCodeMapEntry);
  const auto *Map = recordAt<KGPUSrcCodeMapEntry>(
      Section, 2 * sizeof(KGPUObj::u32), NumEntries);
  const auto *Files = recordAt<KGPUSrcCodeFilePath>(Section, FilesAt, NumFiles);
  if (!Map || !Files)
    return;
  for (uint32_t I = 0; I < NumFiles; ++I) // before anything is on the heap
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

/// False when there is no such file; the comment says so.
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
  // A device or a pipe might never end.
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
  constexpr uint32_t WidestLine = 1 << 16; // of a column that is plausible
  if (Entry.Column && Entry.Column <= WidestLine)
    (OS << "\n// ").indent(Entry.Column - 1) << '^';
  OS << '\n';
}
