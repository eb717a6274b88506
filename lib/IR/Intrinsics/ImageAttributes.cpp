//===- ImageAttributes.cpp - Image types in intrinsic operands ------------===//

#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"

using namespace llvm;
using namespace llvm::KGPU;

// Decodes the image descriptors of high-level intrinsics and packs them into the attribute words
// of low-level ones. The predicates derive the shape of an image from its kind, and the two
// encode() functions combine that with the flags, each in the layout of its unit. The last two
// functions read low-level operands back: the attribute word of a call, and the slot that stands
// for an image.
ImageDescriptor ImageDescriptor::get(const Value *Operand) {
  // LLVM represents an all-zero vector by another class, but kinds start at 1, so a valid
  // descriptor is never all zero.
  const auto *Pair = dyn_cast<ConstantDataVector>(Operand);
  KCLC_ASSERT(Pair && "an image's descriptor must be constant");
  return {ImageKind(Pair->getElementAsInteger(0)),
          unsigned(Pair->getElementAsInteger(1))};
}

Constant *ImageDescriptor::getConstant(LLVMContext &Context) const {
  return ConstantDataVector::get(Context,
                                 makeArrayRef<uint32_t>({Kind, Flags}));
}

bool ImageDescriptor::isArray() const {
  switch (Kind) {
  case Image1dArray:
  case Multisample1dArray:
  case Image2dArray:
  case Multisample2dArray:
  case Image2dArrayDepth:
  case ImageCubeArray:
    return true;
  default:
    return false;
  }
}

bool ImageDescriptor::isMultisample() const {
  switch (Kind) {
  case Multisample1d:
  case Multisample1dArray:
  case Multisample2d:
  case Multisample2dArray:
  case Multisample3d:
    return true;
  default:
    return false;
  }
}

unsigned ImageDescriptor::getDimensions() const {
  // There is no default, so a compiler that warns about unhandled enumerators points here when a
  // kind is added.
  switch (Kind) {
  case Image1d:
  case Image1dArray:
  case Image1dBuffer:
  case Multisample1d:
  case Multisample1dArray:
    return OneDimension;
  case Image2d:
  case Image2dArray:
  case Multisample2d:
  case Multisample2dArray:
  case ImageRectangle:
  case Image2dDepth:
  case Image2dArrayDepth:
    return TwoDimensions;
  case Image3d:
  case Multisample3d:
    return ThreeDimensions;
  case ImageCube:
  case ImageCubeArray:
    return CubeFaces;
  case ImageAccelerator:
    return 0;
  }
  KCLC_UNREACHABLE("undefined image dimension");
}

static bool isSigned(const ImageDescriptor &Image) {
  return Image.Flags & (ImageInt | ImageShort);
}

uint64_t TextureAttributes::encode(const ImageDescriptor &Image,
                                   bool IsBindless) {
  // Fields that aren't set stay 0. A bindless Image2dArray of ImageUint gives 0x421: bit 0, two
  // dimensions from bit 4, and IsArray in bit 10.
  uint64_t Word = 0;
  Bindless.set(Word, IsBindless);
  Dimensions.set(Word, Image.getDimensions());
  IsSigned.set(Word, isSigned(Image));
  IsArray.set(Word, Image.isArray());
  IsLinear.set(Word, Image.has(ImageGatherRow));
  return Word;
}

uint64_t MemoryImageAttributes::encode(const ImageDescriptor &Image,
                                       bool IsBindless) {
  uint64_t Word = 0;
  Bindless.set(Word, IsBindless);
  // The qualifier selects the BufferKind, which the field of the same name hides here.
  Buffer.set(Word, Image.Kind == Image1dBuffer ? KGPU::Buffer : NoBuffer);
  Dimensions.set(Word, Image.getDimensions());
  IsSigned.set(Word, isSigned(Image));
  IsScalar.set(Word, Image.has(ImageOneChannel));
  IsArray.set(Word, Image.isArray());
  // True if the image has both access flags or neither.
  IsGraphicsImage.set(Word,
                      Image.has(ImageReadOnly) == Image.has(ImageWritable));
  IsPacked.set(Word, Image.has(ImagePacked));
  // The field has 13 bits, enough for flags up to ImagePacked, 0x1000. Without the mask,
  // ImageFourTexels, 0x2000, would land in bit 25, which is FromImage.
  Flags.set(Word, Image.Flags & Flags.max());
  return Word;
}

uint32_t KGPU::getResourceAttributes(const CallInst &Call) {
  // Both layouts end below bit 32, so the narrower result loses nothing.
  return getConstantArg(Call, 0).getZExtValue();
}

uint64_t KGPU::getLoweredSlot(const Value &Image) {
  // LLVM folds the cast of a constant 0 to a null pointer, so this is slot 0.
  if (isa<ConstantPointerNull>(Image))
    return 0;
  // Operator covers the cast both as an instruction and as a constant expression.
  KCLC_ASSERT(Operator::getOpcode(&Image) == Instruction::IntToPtr &&
              "Unexpected pattern while lowring image read");
  auto *Slot = dyn_cast<ConstantInt>(cast<User>(Image).getOperand(0));
  KCLC_ASSERT(Slot && "Unexpected pattern while lowring image read");
  return Slot->getZExtValue();
}
