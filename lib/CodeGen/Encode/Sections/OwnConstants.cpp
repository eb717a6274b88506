//===- OwnConstants.cpp - Constants that a shader brings with it ----------===//
//
// Literals and tables of a shader are a constant buffer of its own, which the
// driver copies into constant registers like any other.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Encode/EncodeContext.h"
#include "CodeGen/Encode/Sections/Sections.h"

using namespace llvm;

void llvm::setOwnConstants(KGPUEncodeContext &Context) {
  const std::string &Bytes = Context.Object[SECT_DEF_CONST].Bytes;
  const ArrayRef<KGPUConstTable> Constants(
      reinterpret_cast<const KGPUConstTable *>(Bytes.data()),
      Context.Object[SECT_DEF_CONST].Count);
  if (Constants.empty())
    return;
  // Sorted by their registers.
  constexpr unsigned Block = 16;
  const unsigned Begin = alignDown(Constants.front().Reg, Block),
                 Size = alignTo(Constants.back().Reg + 1 - Begin, Block);
  std::vector<uint32_t> Words(Size);
  for (const KGPUConstTable &C : Constants)
    Words[C.Reg - Begin] = C.Value[0];
  constexpr unsigned WordsPerRow = 4;
  for (unsigned N = 0; N != Size; N += WordsPerRow)
    Context.Object.addWords(SECT_DX11_DCB,
                            makeArrayRef(Words).slice(N, WordsPerRow));
  KGPUObjConstBuffer R = {};
  R.Reg = Begin;
  R.BufferIndex = KGPUObjConstBuffer::OwnConstants;
  R.Size = Size;
  Context.Object.add(SECT_CONST_BUFFER, R);
}
