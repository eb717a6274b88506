//===- Listing.cpp - Machine code as text ---------------------------------===//

#include "Reports/Listing.h"
#include "Chip/ChipID.h"
#include "Disassembler/Disassembler.h"
#include "Formats/InstructionWord.h"
#include "Formats/ObjectSections.h"
#include "Reports/SourceComments.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

/// As dump_instrs numbers them. Before the lettered families, a chip's name
/// began with its generation's number plus 3.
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
  OS.SetBufferSize(1 << 12); // many small pieces come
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
