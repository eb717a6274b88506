//===- DebugInfo.cpp - Read the debug information of an object ------------===//

#include "Program/DebugInfo.h"
#include "Formats/ObjectSections.h"

using namespace llvm;
using KGPUObj::u32;

namespace {
/// A cursor in the section. After a read outside of it, all reads return 0, and
/// damaged() returns true.
class Cursor {
public:
  explicit Cursor(ArrayRef<uint8_t> Bytes) : Bytes(Bytes) {}

  bool damaged() const { return Damaged; }

  uint32_t word(uint64_t At) {
    const u32 *Word = recordAt<u32>(Bytes, At);
    Damaged |= !Word;
    return Word ? uint32_t(*Word) : 0;
  }
  uint32_t next() {
    const uint32_t Word = word(Position);
    Position += 4;
    return Word;
  }
  StringRef text(uint64_t At) {
    if (At >= Bytes.size()) {
      Damaged = true;
      return "";
    }
    StringRef Rest(reinterpret_cast<const char *>(Bytes.data() + At),
                   Bytes.size() - At);
    const size_t Length = Rest.find('\0');
    Damaged |= Length == StringRef::npos;
    return Rest.take_front(Length);
  }

  std::vector<StringRef> strings();
  void skipRecords(unsigned Words) {
    const uint32_t Count = next();
    Position += 4 * uint64_t(Words) * Count;
  }
  void skipIndexedLists();
  void skipPackedLists();

private:
  ArrayRef<uint8_t> Bytes;
  uint64_t Position = 0;
  bool Damaged = false;
};
} // namespace

/// Reads a string table: the number of strings, their offsets, relative to the
/// first offset, and the strings. Offsets point to the characters, which follow
/// the string's length. A terminator and padding to 4 bytes come after them.
std::vector<StringRef> Cursor::strings() {
  const uint32_t Count = next();
  const uint64_t Base = Position;
  std::vector<StringRef> Result;
  Position += 4 * uint64_t(Count);
  for (uint32_t I = 0; I < Count && !Damaged; ++I) {
    Result.push_back(text(Base + word(Base + 4 * uint64_t(I))));
    Position += (Result.back().size() & ~size_t(3)) + 8;
    // Strings that overlap can be longer than the section in total.
    Damaged |= Position > Bytes.size();
  }
  return Result;
}

/// Skips a table of lists: the number of lists, their offsets from the start of
/// the table, and the lists, each with its length in words before them.
void Cursor::skipIndexedLists() {
  const uint64_t Start = Position;
  const uint32_t Count = next();
  Position += 4 * uint64_t(Count);
  for (uint32_t I = 0; I < Count && !Damaged; ++I)
    Position +=
        4 + 4 * uint64_t(word(Start + word(Start + 4 + 4 * uint64_t(I))));
}

void Cursor::skipPackedLists() {
  const uint32_t Count = next();
  for (uint32_t I = 0; I < Count && !Damaged; ++I)
    skipRecords(1);
}

KGPUDebugInfo::ModuleDebugInfo::ModuleDebugInfo(ArrayRef<uint8_t> Section) {
  constexpr uint32_t SupportedVersion = 5;
  Cursor Reader(Section);
  if (Reader.next() != SupportedVersion)
    return;
  const std::vector<StringRef> Strings = Reader.strings();
  const uint32_t Count = Reader.next();
  for (uint32_t I = 0; I < Count && !Reader.damaged(); ++I) {
    const uint32_t Name = Reader.next();
    const uint32_t StateSize = Reader.next();
    Kernels.push_back({Name < Strings.size() ? Strings[Name] : "", StateSize});
    Reader.skipRecords(7);     // Slices.
    Reader.skipRecords(5);     // Variables.
    Reader.skipIndexedLists(); // Live variables.
    Reader.skipIndexedLists(); // Call stacks.
    Reader.skipPackedLists();  // Successors.
  }
  if (Reader.damaged())
    Kernels.clear();
}

uint32_t KGPUDebugInfo::ModuleDebugInfo::getDebuggerStateSize(
    StringRef KernelName) const {
  for (const Kernel &K : Kernels)
    if (!KernelName.empty() && K.Name == KernelName)
      return K.DebuggerStateSize;
  return 0;
}
