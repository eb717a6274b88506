//===- PrintfMetadata.cpp - Describe printf calls for the host ------------===//

#include "Transforms/OpenCL/PrintfMetadata.h"
#include "Formats/CLPrintf.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/DataLayout.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

/// The minimal capacity that the header specifies for all entries, in bytes.
static constexpr size_t MinCapacity = 20480;

template <typename Record> static StringRef getBytes(const Record &R) {
  return {reinterpret_cast<const char *>(&R), sizeof(R)};
}

PrintfMetadataWriter::PrintfMetadataWriter(std::string &Metadata)
    : Metadata(Metadata) {
  Printf_Header Header;
  Header.buf_capacity = MinCapacity;
  Header.num_printfs = 0;
  Header.next_printf_buf = sizeof(Header);
  Metadata = getBytes(Header).str();
}

/// The bytes of a constant scalar or vector. Returns an empty string for a
/// value that the kernel has to store.
static std::string getConstantBytes(const Value &V) {
  if (const auto *Vector = dyn_cast<ConstantDataVector>(&V))
    return Vector->getRawDataValues().str();
  APInt Bits;
  if (const auto *Integer = dyn_cast<ConstantInt>(&V))
    Bits = Integer->getValue();
  else if (const auto *Float = dyn_cast<ConstantFP>(&V))
    Bits = Float->getValueAPF().bitcastToAPInt();
  else
    return "";
  return StringRef(reinterpret_cast<const char *>(Bits.getRawData()),
                   Bits.getBitWidth() / 8)
      .str();
}

static uint32_t getTypeId(const Type &Element) {
  if (Element.isHalfTy())
    return Arg_Metadata::Half;
  if (Element.isFloatTy())
    return Arg_Metadata::Float;
  if (Element.isDoubleTy())
    return Arg_Metadata::Double;
  if (Element.isPointerTy())
    return Arg_Metadata::Pointer;
  return Arg_Metadata::Integer;
}

/// Returns the entry of argument \p V, which conversion \p Letter prints; empty
/// if its type can't be printed.
static std::string createEntry(const Value &V, char Letter,
                               const DataLayout &DL) {
  Type &Element = *V.getType()->getScalarType();
  const auto *Vector = dyn_cast<FixedVectorType>(V.getType());
  Arg_Metadata Argument = {};
  Argument.type_id = getTypeId(Element);
  Argument.num_elements = Vector ? Vector->getNumElements() : 1;

  const bool IsText = Letter == 's' && V.getType()->isPointerTy();
  std::string Data;
  StringRef Text;
  if (Letter != 'p' && V.getType()->isPointerTy() &&
      getConstantStringInfo(&V, Text)) {
    Data = Text.str() + '\0';
  } else if (IsText) {
    Argument.type_id = Arg_Metadata::Integer;
    Argument.is_runtime_value = true;
    Argument.num_elements = CLPrintf::MaxStringLength;
  } else {
    Data = getConstantBytes(V);
    Argument.is_runtime_value = Data.empty();
  }
  Argument.data_size = Data.size();
  if (IsText && Argument.is_runtime_value) {
    Argument.data_size = Argument.num_elements;
  } else if (Argument.is_runtime_value) {
    uint32_t Size = DL.getTypeSizeInBits(&Element) / 8;
    if (Element.isDoubleTy()) { // The kernel stores a float.
      Argument.type_id = Arg_Metadata::Float;
      Size = 4;
    }
    Argument.data_size = Size * Argument.num_elements;
  }
  if (!Argument.data_size)
    return "";
  Argument.arg_size = (Argument.data_size + sizeof(Argument) + 6) & ~3u;
  std::string Entry = getBytes(Argument).str() + Data;
  Entry.resize(Argument.arg_size);
  return Entry;
}

Optional<PrintfMetadataWriter::Call>
PrintfMetadataWriter::add(const CallInst &Printf) {
  const DataLayout &DL = Printf.getModule()->getDataLayout();
  auto &Header = *reinterpret_cast<Printf_Header *>(&Metadata[0]);
  Call Result;
  Result.Index = Header.num_printfs;
  std::string Arguments;
  // The format string is the first argument.
  StringRef Format;
  getConstantStringInfo(Printf.getArgOperand(0), Format);
  const std::string Letters = "s" + CLPrintf::getLetters(Format);
  for (unsigned I = 0; I != Printf.arg_size(); ++I) {
    Value *V = Printf.getArgOperand(I);
    const char Letter = I < Letters.size() ? Letters[I] : 0;
    const std::string Entry = createEntry(*V, Letter, DL);
    if (Entry.empty())
      return None;
    Arguments += Entry;
    const auto *Argument = reinterpret_cast<const Arg_Metadata *>(Entry.data());
    if (!Argument->is_runtime_value)
      continue;
    Result.RuntimeArguments.push_back(
        {V, Letter == 's' && V->getType()->isPointerTy()});
    Result.RecordSize += Argument->data_size;
  }

  Printf_Metadata Entry;
  Entry.printf_index = Result.Index;
  Entry.printf_size = sizeof(Entry) + Arguments.size();
  Entry.num_args = Printf.arg_size();
  // The capacity always includes space for another argument.
  constexpr size_t SmallestArgument = sizeof(Arg_Metadata) + 4;
  Header.buf_capacity = std::max<uint32_t>(Header.buf_capacity,
                                           Metadata.size() + Entry.printf_size +
                                               SmallestArgument);
  Header.num_printfs = Header.num_printfs + 1;
  Header.next_printf_buf = Metadata.size() + Entry.printf_size;
  Metadata += getBytes(Entry);
  Metadata += Arguments;
  return Result;
}
