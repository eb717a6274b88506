//===- EmbeddedBuffer.cpp - Constant data embedded in a shader ------------===//

#include "IR/Metadata/EmbeddedBuffer.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Metadata.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/MathExtras.h"
#include <cstring>

using namespace llvm;

/// The first node contains a vector of all words.
static constexpr const char *Key = "kgpu.constant.dcb.data";

std::vector<uint32_t> KGPU::getEmbeddedBuffer(const Module &M) {
  const NamedMDNode *Data = M.getNamedMetadata(Key);
  if (!Data || !Data->getNumOperands() ||
      !Data->getOperand(0)->getNumOperands())
    return {};
  const auto *Packed = mdconst::dyn_extract_or_null<ConstantDataVector>(
      Data->getOperand(0)->getOperand(0));
  if (!Packed)
    return {};
  // Drivers may store floats, and any number of them. Callers need complete
  // rows.
  const StringRef Bytes = Packed->getRawDataValues();
  constexpr unsigned WordsPerRow = 4;
  std::vector<uint32_t> Words(
      alignTo(divideCeil(Bytes.size(), sizeof(uint32_t)), WordsPerRow));
  std::memcpy(Words.data(), Bytes.data(), Bytes.size());
  return Words;
}

unsigned KGPU::getDrawingLiteralsEnd(const Module &M) {
  const NamedMDNode *Data = M.getNamedMetadata(Key);
  unsigned End = 0;
  for (unsigned N = 1; Data && N < Data->getNumOperands(); ++N)
    if (const auto *Place = mdconst::dyn_extract_or_null<ConstantInt>(
            Data->getOperand(N)->getOperand(0)))
      End = std::max<unsigned>(
          End, SymbolRegWord::Index.get(Place->getZExtValue()) + 1);
  return End;
}

unsigned KGPU::addToEmbeddedBuffer(Module &M, ArrayRef<uint32_t> Words) {
  // The hardware copies blocks of 16 words.
  constexpr unsigned Block = 16;
  std::vector<uint32_t> All = getEmbeddedBuffer(M);
  const unsigned First = All.size();
  All.insert(All.end(), Words.begin(), Words.end());
  All.resize(alignTo(All.size(), Block));
  NamedMDNode *Data = M.getOrInsertNamedMetadata(Key);
  Data->clearOperands();
  Data->addOperand(MDNode::get(
      M.getContext(),
      ConstantAsMetadata::get(ConstantDataVector::get(M.getContext(), All))));
  return First;
}
