//===- ConstantImage.cpp - Encode initial values of constants -------------===//

#include "CodeGen/Encode/Sections/ConstantImage.h"
#include "Support/Recovery.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/GlobalValue.h"
#include "llvm/IR/Operator.h"
#include "llvm/Support/Endian.h"

using namespace llvm;

namespace {
class ImageWriter {
public:
  ImageWriter(const DataLayout &DL, std::string &Image,
              std::vector<KGPURelocation> *Relocations)
      : DL(DL), Image(Image), Relocations(Relocations) {}

  void write(const Constant &C, uint64_t Offset);

private:
  void writeInteger(const APInt &Value, uint64_t Offset);
  void writeAddress(const Constant &C, uint64_t Offset);

  const DataLayout &DL;
  std::string &Image;
  std::vector<KGPURelocation> *Relocations;
};
} // namespace

void ImageWriter::writeInteger(const APInt &Value, uint64_t Offset) {
  for (unsigned Byte = 0, E = divideCeil(Value.getBitWidth(), 8); Byte < E;
       ++Byte)
    Image[Offset + Byte] = Value.extractBitsAsZExtValue(
        std::min(8u, Value.getBitWidth() - 8 * Byte), 8 * Byte);
}

/// Returns the address of \p Pointer if it doesn't depend on a global. Null may
/// be generic here, such as the function in the literal of a block.
static Optional<APInt> getFixedAddress(const Value &Pointer,
                                       const DataLayout &DL) {
  const unsigned Bits = DL.getPointerTypeSizeInBits(Pointer.getType());
  if (isa<ConstantPointerNull>(Pointer))
    return APInt::getZero(Bits);
  const auto *Cast = dyn_cast<ConstantExpr>(&Pointer);
  if (!Cast || Cast->getOpcode() != Instruction::IntToPtr)
    return None;
  const auto *Number = dyn_cast<ConstantInt>(Cast->getOperand(0));
  return Number ? Number->getValue().zextOrTrunc(Bits) : Optional<APInt>();
}

void ImageWriter::writeAddress(const Constant &C, uint64_t Offset) {
  const Constant *Pointer = &C;
  if (const auto *Cast = dyn_cast<PtrToIntOperator>(Pointer))
    Pointer = cast<Constant>(Cast->getPointerOperand());
  if (!Pointer->getType()->isPointerTy())
    KCLC_UNREACHABLE("Unsupported Constant found");
  // Null is the same in all address spaces.
  if (Pointer->stripPointerCasts()->isNullValue())
    return;
  APInt BaseOffset(DL.getIndexTypeSizeInBits(Pointer->getType()), 0);
  const Value *Base = Pointer->stripAndAccumulateConstantOffsets(
      DL, BaseOffset, /*AllowNonInbounds=*/true);
  if (const auto Number = getFixedAddress(*Base, DL))
    return writeInteger(
        (*Number + BaseOffset.sextOrTrunc(Number->getBitWidth()))
            .zextOrTrunc(DL.getTypeStoreSizeInBits(C.getType())),
        Offset);
  const auto *Target = dyn_cast<GlobalValue>(Base);
  const bool IsWideEnough =
      DL.getTypeStoreSize(C.getType()) >= sizeof(uint32_t);
  if (!Target || !Relocations || !IsWideEnough)
    KCLC_UNREACHABLE("Unsupported Constant found");
  if (!BaseOffset.isIntN(32))
    return C.getContext().emitError("An initial value points too far from '" +
                                    Target->getName() + "'");
  support::endian::write32le(&Image[Offset], BaseOffset.getZExtValue());
  Relocations->push_back({Target, uint32_t(Offset)});
}

void ImageWriter::write(const Constant &C, uint64_t Offset) {
  // The image is initialised with zeros.
  if (C.isNullValue() || isa<UndefValue>(C))
    return;
  if (const auto *Data = dyn_cast<ConstantDataSequential>(&C)) {
    const StringRef Raw = Data->getRawDataValues();
    std::copy(Raw.begin(), Raw.end(), Image.begin() + Offset);
  } else if (const auto *Integer = dyn_cast<ConstantInt>(&C)) {
    writeInteger(Integer->getValue(), Offset);
  } else if (const auto *Float = dyn_cast<ConstantFP>(&C)) {
    writeInteger(Float->getValueAPF().bitcastToAPInt(), Offset);
  } else if (const auto *Struct = dyn_cast<ConstantStruct>(&C)) {
    const StructLayout *Layout = DL.getStructLayout(Struct->getType());
    for (unsigned I = 0, E = Struct->getNumOperands(); I < E; ++I)
      write(*Struct->getOperand(I), Offset + Layout->getElementOffset(I));
  } else if (isa<ConstantArray>(C) || isa<ConstantVector>(C)) {
    const uint64_t Stride = DL.getTypeAllocSize(C.getOperand(0)->getType());
    for (unsigned I = 0, E = C.getNumOperands(); I < E; ++I)
      write(*cast<Constant>(C.getOperand(I)), Offset + I * Stride);
  } else {
    writeAddress(C, Offset);
  }
}

std::string llvm::getMemoryImage(const Constant &C, const DataLayout &DL,
                                 std::vector<KGPURelocation> *Relocations) {
  std::string Image(alignTo(DL.getTypeAllocSize(C.getType()), 4), '\0');
  ImageWriter(DL, Image, Relocations).write(C, 0);
  return Image;
}

static Type *getScalarElement(Type *Ty) {
  while (Ty->isArrayTy() || Ty->isVectorTy())
    Ty = Ty->getContainedType(0);
  return Ty;
}

std::vector<uint32_t> llvm::getRegisterImage(const Constant &C,
                                             const DataLayout &DL) {
  Type *Scalar = getScalarElement(C.getType());
  const bool Half =
      Scalar->isSized() && DL.getTypeAllocSize(Scalar).getFixedSize() <= 2;
  const unsigned Size = Half ? 2 : 4;
  const std::string Image = getMemoryImage(C, DL);
  std::vector<uint32_t> Registers(
      divideCeil(DL.getTypeAllocSize(C.getType()), Size));
  for (size_t I = 0; I < Registers.size(); ++I) {
    const char *Bytes = &Image[I * Size];
    Registers[I] = Half ? support::endian::read16le(Bytes)
                        : support::endian::read32le(Bytes);
  }
  return Registers;
}
