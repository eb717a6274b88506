//===- MetadataRecord.cpp - Read records from module constants ------------===//

#include "CodeGen/Encode/Sections/MetadataRecord.h"
#include "Support/Recovery.h"
#include "llvm/IR/Constants.h"
#include "llvm/Support/Endian.h"

using namespace llvm;

Optional<RecordWords> llvm::getFromConstant(const Constant *C,
                                            unsigned NumWords) {
  RecordWords Record(NumWords, 0);
  if (!C)
    return None;
  if (isa<ConstantAggregateZero>(C))
    return Record;
  if (const auto *Data = dyn_cast<ConstantDataSequential>(C)) {
    std::string Bytes = Data->getRawDataValues().str();
    Bytes.resize(NumWords * sizeof(uint32_t));
    for (unsigned I = 0; I < NumWords; ++I)
      Record[I] = support::endian::read32le(&Bytes[I * sizeof(uint32_t)]);
    return Record;
  }
  const auto *Vector = dyn_cast<ConstantVector>(C);
  if (!Vector)
    return None;
  for (unsigned I = 0; I < std::min(NumWords, Vector->getNumOperands()); ++I) {
    const Constant *Element = Vector->getOperand(I);
    if (isa<UndefValue>(Element))
      continue;
    const auto *Number = dyn_cast<ConstantInt>(Element);
    KCLC_ASSERT(Number && "a record holds numbers");
    Record[I] = Number->getZExtValue();
  }
  return Record;
}
