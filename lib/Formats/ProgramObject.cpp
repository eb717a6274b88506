//===- ProgramObject.cpp - Build a program object -------------------------===//

#include "Formats/ProgramObject.h"
#include "Support/CRC.h"
#include "Support/Recovery.h"
#include "llvm/Support/MathExtras.h"
#include <cstring>

using namespace llvm;

/// Sections without data need an entry size, too.
static const struct {
  KGPU_SECT_TYPE Type;
  uint32_t Size;
} EntrySizes[] = {
    {SECT_METADATA, 112},
    {SECT_DCL_INPUT, 168},
    {SECT_DCL_OUTPUT, 168},
    {SECT_UNIFORM, 168},
    {SECT_SHADER_STATS, 40},
    {SECT_DEF_CONST, 40},
    {KGPU_SECT_TYPE(7), 40},
    {SECT_INLINE_SYMBOL, 168},
    {KGPU_SECT_TYPE(9), 200},
    {SECT_HW_CODE, 8},
    {SECT_CONST_BUFFER_DATA, 16},
    {SECT_CONST_BUFFER, 48},
    {SECT_CONST_BUFFER2, 48},
    {KGPU_SECT_TYPE(15), 48},
    {KGPU_SECT_TYPE(16), 48},
    {SECT_RES_TEXTURE, 24},
    {SECT_RES_UAV, 24},
    {KGPU_SECT_TYPE(19), 8},
    {SECT_DX_METADATA, 184},
    {SECT_GS_METADATA, 44},
    {SECT_CONST_AGGR, 12},
    {SECT_HS_METADATA, 56},
    {SECT_DS_METADATA, 28},
    {SECT_PS_METADATA, 48},
    {SECT_CS_METADATA, 80},
    {SECT_SHADER_HANDLE, 168},
    {SECT_DX11_DCB, 16},
    {SECT_INITIAL_TEXTURE, 48},
    {SECT_INITIAL_TEXTURE_INFO, 48},
    {SECT_FLOW_CONTROL, 8},
    {SECT_COMPUTE_UGPR, 16},
    {SECT_PROGRAM_SCOPE_VAR, 100},
    {SECT_BOOL_CONST_EXPR, 20},
    {SECT_CB_USAGE, 8},
    {SECT_CB_DYN_CACHE, 12},
    {SECT_CONST_COLOR_OUTPUT, 20},
    {SECT_IMAGE_ATTACHMENT, 16},
    {SECT_DESCRIPTOR_USAGE, 28},
    {SECT_MS_METADATA, 72},
    {SECT_AS_METADATA, 12},
    {SECT_MS_VERTEX_ATTR, 32},
    {SECT_MS_PRIM_ATTR, 16},
    {SECT_SUBSTATE, 44},
    {SECT_RAY_PIPELINE, 32},
    {SECT_MS_PRIM_ATTR_ENABLED, 12},
    {SECT_VM_MAPPING, 120},
    {SECT_SCREEN_COORD_TEX, 16},
    {SECT_SHADER_PROFILE, 12},
    {SECT_VARIABLE_LATENCY, 12},
    {SECT_CB_AS_GLOBAL_BASE, 16},
    {SECT_RES_BINDLESS_INFO, 32},
};

KGPUProgramObject::KGPUProgramObject() {
  for (const auto &Entry : EntrySizes)
    Sections[Entry.Type].EntrySize = Entry.Size;
  Section &Strings = Sections[SECT_STRING_TABLE];
  Strings.Bytes.assign("main\0\0\0\0", 8);
  Strings.Count = 1;
}

void KGPUProgramObject::addWords(KGPU_SECT_TYPE Type,
                                 ArrayRef<uint32_t> Words) {
  Section &S = Sections[Type];
  S.EntrySize = Words.size() * sizeof(uint32_t);
  ++S.Count;
  for (uint32_t Word : Words)
    S.Bytes += KGPUObj::bytesOf(KGPUObj::u32(Word));
}

void KGPUProgramObject::setSingleEntry(KGPU_SECT_TYPE Type, std::string Bytes) {
  const uint32_t Size = Bytes.size();
  Sections[Type] = {std::move(Bytes), 1, Size};
}

static uint32_t getObjectHash(ArrayRef<char> Object) {
  uint32_t Hash = 0;
  for (unsigned char Byte : Object) {
    Hash ^= Byte;
    Hash = Hash << 7 | Hash >> 25;
  }
  return Hash;
}

char *KGPUProgramObject::write(unsigned &Size) {
  Header.SectionTableOffset = sizeof(KGPUObjHeader);
  Header.SectionCount = SECT_COUNT;
  Header.Hash = 0;

  std::array<KGPUSectTable, SECT_COUNT> Table;
  const uint32_t DataOffset =
      alignTo(sizeof(KGPUObjHeader) + sizeof(Table), Align(8));
  uint64_t Offset = DataOffset;
  for (unsigned I = 0; I < SECT_COUNT; ++I) {
    const Section &S = Sections[I];
    Table[I].SectType = I;
    Table[I].SectOffset = Offset;
    Table[I].SectSize = S.Bytes.size();
    Table[I].EntryCount = S.Count;
    Table[I].EntrySize = S.EntrySize;
    Offset += S.Bytes.size();
  }
  if (!isUInt<31>(Offset))
    sys::Exceptions::refuseProgram("The program is too large");

  Size = Offset;
  char *Object = new char[Size]();
  std::memcpy(Object + sizeof(KGPUObjHeader), Table.data(), sizeof(Table));
  char *Data = Object + DataOffset;
  for (const Section &S : Sections)
    Data = std::copy(S.Bytes.begin(), S.Bytes.end(), Data);
  std::memcpy(Object, &Header, sizeof(Header));
  Header.Hash = getObjectHash({Object, Size});
  std::memcpy(Object, &Header, sizeof(Header));
  return Object;
}

uint32_t getHWCodeCRC(ArrayRef<char> Code) {
  // Code is uploaded in blocks of this size, padded with zeros.
  constexpr size_t BlockSize = 128;
  KCLC_ASSERT(Code.size() >= 4 && "too small shader source length!");
  const uint32_t Start = support::endian::read32be(Code.data());
  const CRCGenerator &Generator = CRCGenerator::getCRCGenerator();
  const uint32_t CRC =
      Generator.crc_32(Code.data() + 4, Code.size() - 4, Start);
  return Generator.crc_32_zero_pad(
      CRC, offsetToAlignment(Code.size(), Align(BlockSize)));
}
