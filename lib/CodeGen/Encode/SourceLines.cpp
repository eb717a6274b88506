//===- SourceLines.cpp - Map instructions to source lines -----------------===//

#include "CodeGen/Encode/SourceLines.h"
#include "Formats/ObjectFormat.h"
#include "llvm/IR/DebugInfoMetadata.h"
#include "llvm/Support/Path.h"

using namespace llvm;
using KGPUObj::bytesOf;
using KGPUObj::u32;

/// Returns the path of the scope's file. Modules of the built-in library were
/// compiled from OpenCL C files with the same name.
static std::string getPath(const DIScope &Scope) {
  const StringRef File = Scope.getFilename();
  if (sys::path::is_absolute(File))
    return File.str();
  SmallString<128> Path = Scope.getDirectory();
  if (File.endswith(".bc"))
    sys::path::append(Path, sys::path::stem(File) + ".cl");
  else
    sys::path::append(Path, File);
  return std::string(Path);
}

int32_t KGPUSourceLines::getFileIndex(const DebugLoc &Loc) {
  const auto *Scope = dyn_cast_or_null<DIScope>(Loc.getScope());
  if (!Scope)
    return -1;
  std::string Path = getPath(*Scope);
  for (size_t I = 0; I < Files.size(); ++I)
    if (Files[I] == Path)
      return I;
  Files.push_back(std::move(Path));
  return Files.size() - 1;
}

void KGPUSourceLines::record(unsigned PC, const DebugLoc &Loc) {
  if (HasPrevious && Loc == Previous)
    return;
  // An instruction that was merged from several lines has line 0. It is
  // attributed to the location before it.
  const bool IsMerged = Loc && !Loc.getLine();
  if (HasPrevious && IsMerged)
    return;
  HasPrevious = true;
  Previous = Loc;
  if (!Loc || IsMerged)
    Entries.push_back({PC, -1, false, 0, 0});
  else
    Entries.push_back({PC, getFileIndex(Loc), Loc.getInlinedAt() != nullptr,
                       Loc.getLine(), Loc.getCol()});
}

void KGPUSourceLines::endFunction() {
  if (Entries.size() == FunctionStart + 1 && Entries.back().File == -1)
    Entries.pop_back();
  FunctionStart = Entries.size();
}

std::string KGPUSourceLines::getSection() const {
  if (Entries.empty())
    return "";
  std::string Bytes;
  Bytes += bytesOf(u32(Files.size()));
  Bytes += bytesOf(u32(Entries.size()));
  for (const Entry &E : Entries) {
    KGPUSrcCodeMapEntry Record;
    Record.PC = E.PC;
    Record.FileIndex = E.File;
    Record.Inlined = E.Inlined;
    Record.Line = E.Line;
    Record.Column = E.Column;
    Bytes += bytesOf(Record);
  }
  for (size_t I = 0; I < Files.size(); ++I) {
    KGPUSrcCodeFilePath Record = {};
    Record.Index = I;
    Files[I].copy(Record.Path, sizeof(Record.Path) - 1);
    Bytes += bytesOf(Record);
  }
  return Bytes;
}
