//===- LineTable.cpp - Map instructions to source lines -------------------===//

#include "LineTable.h"
#include "Formats/ObjectSections.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/LineIterator.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

LineTable::LineTable(const _cl_compiler_program &Program) {
  const auto Section = findSection(getObjectBytes(*Program.obj_buffer),
                                   SECT_SRC_CODE_INTERLEAVE);
  const auto *Counts =
      Section ? recordAt<KGPUObj::u32>(Section->Bytes, 0, 2) : nullptr;
  if (!Counts) // The section is empty without debug information.
    return;
  const size_t Start = 2 * sizeof(*Counts);
  Entries = {recordAt<KGPUSrcCodeMapEntry>(Section->Bytes, Start, Counts[1]),
             Counts[1]};
  Files = {recordAt<KGPUSrcCodeFilePath>(
               Section->Bytes, Start + Entries.size() * sizeof(Entries[0]),
               Counts[0]),
           Counts[0]};
}

LineTable::Line LineTable::find(uint32_t Position) const {
  const auto *Next = partition_point(
      Entries, [&](const auto &Entry) { return Entry.PC <= Position; });
  if (Next == Entries.begin())
    return None;
  return {Next[-1].FileIndex, Next[-1].Line};
}

void LineTable::print(raw_ostream &OS, Line L) const {
  if (L.first >= Files.size()) {
    OS << "no line\n";
    return;
  }
  const StringRef Path = Files[L.first].Path;
  OS << sys::path::filename(Path) << ':' << L.second;
  if (const auto File = MemoryBuffer::getFile(Path)) {
    line_iterator Text(**File, /*SkipBlanks=*/false);
    while (!Text.is_at_end() && Text.line_number() != L.second)
      ++Text;
    if (!Text.is_at_end())
      OS << "  " << Text->trim();
  }
  OS << '\n';
}
