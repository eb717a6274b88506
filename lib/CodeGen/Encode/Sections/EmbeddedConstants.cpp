//===- EmbeddedConstants.cpp - Write the constant buffer of a shader ------===//
//
// Literals and tables of a shader are in a constant buffer that is part of the
// program object. The driver copies a part of it into constant registers, as it
// does with other buffers.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Encode/EncodeContext.h"
#include "CodeGen/Encode/Sections/Sections.h"
#include "IR/Metadata/EmbeddedBuffer.h"

using namespace llvm;

/// Returns the contents of the constant registers from \p Begin on that have
/// literals and small tables.
static std::vector<uint32_t> getRegisters(KGPUEncodeContext &Context,
                                          unsigned &Begin) {
  const std::string &Bytes = Context.Object[SECT_DEF_CONST].Bytes;
  const ArrayRef<KGPUConstTable> Constants(
      reinterpret_cast<const KGPUConstTable *>(Bytes.data()),
      Context.Object[SECT_DEF_CONST].Count);
  if (Constants.empty())
    return {};
  // The constants are sorted by register.
  constexpr unsigned Block = 16;
  Begin = alignDown(Constants.front().Reg, Block);
  std::vector<uint32_t> Words(alignTo(Constants.back().Reg + 1 - Begin, Block));
  for (const KGPUConstTable &C : Constants)
    Words[C.Reg - Begin] = C.Value[0];
  return Words;
}

void llvm::setOwnConstants(KGPUEncodeContext &Context) {
  std::vector<uint32_t> Words = KGPU::getEmbeddedBuffer(Context.M);
  unsigned Begin = 0;
  const std::vector<uint32_t> Registers = getRegisters(Context, Begin);
  if (!Registers.empty()) {
    KGPUObjConstBuffer R = {};
    R.Reg = Begin;
    R.BufferIndex = KGPUObjConstBuffer::EmbeddedConstants;
    R.Start = 4 * Words.size();
    R.Size = Registers.size();
    Context.Object.add(SECT_CONST_BUFFER, R);
  }
  Words.insert(Words.end(), Registers.begin(), Registers.end());
  constexpr unsigned WordsPerRow = 4;
  for (unsigned N = 0; N != Words.size(); N += WordsPerRow)
    Context.Object.addWords(SECT_DX11_DCB,
                            makeArrayRef(Words).slice(N, WordsPerRow));
}
