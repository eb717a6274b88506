//===- ImageQueries.cpp - Sizes and formats of images ---------------------===//
//
// The hardware answers with all sizes or with all of the format at once, in
// another order for each unit.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Images/ImageLowering.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
/// An answer of the hardware, and the component that a query begins with.
struct Answer {
  Value *V;
  unsigned First;
};
} // namespace

static bool isFormatQuery(ImageQuery Query) {
  return Query == QueryChannelOrder || Query == QueryChannelDataType ||
         Query == QueryNumMipLevels;
}

// Type and order of the channels, then the levels. The memory unit knows of no
// levels, because it writes the first one only.
static unsigned getFormatComponent(ImageQuery Query) {
  switch (Query) {
  case QueryChannelDataType:
    return 0;
  case QueryChannelOrder:
    return 1;
  default:
    return 2;
  }
}

static unsigned getSizeComponent(ImageQuery Query, unsigned ArraySize) {
  switch (Query) {
  case QueryHeight:
    return 1;
  case QueryDepth:
    return 2;
  case QueryArraySize:
    return ArraySize;
  default:
    return 0;
  }
}

static Answer askTextureUnit(ImageCallLowering &L, const ImageDescriptor &Image,
                             ImageQuery Query, Value *Slot) {
  IRBuilder<> &B = L.B;
  Type *FourShorts = FixedVectorType::get(B.getInt16Ty(), 4);
  Value *Base = L.Call.getArgOperand(image_query::Base);
  Constant *Word =
      L.getAttributes(TextureAttributes::encode(Image, L.IsBindless));
  if (isFormatQuery(Query))
    return {
        L.call(Intrinsic::kgpu_texture_getinfo, FourShorts, {Word, Base, Slot}),
        getFormatComponent(Query)};
  if (Image.Kind == Image1dBuffer)
    return {L.call(Intrinsic::kgpu_texture_getbuf, B.getInt32Ty(),
                   {Word, Base, Slot}),
            0};
  return {L.call(Intrinsic::kgpu_texture_getsize, FourShorts,
                 {Word, Base, Slot, B.getInt32(0)}),
          getSizeComponent(Query, /*ArraySize=*/3)};
}

static Answer askMemoryUnit(ImageCallLowering &L, const ImageDescriptor &Image,
                            ImageQuery Query, Value *Slot) {
  IRBuilder<> &B = L.B;
  Value *Base = L.Call.getArgOperand(image_query::Base);
  Constant *Word =
      L.getAttributes(MemoryImageAttributes::encode(Image, L.IsBindless));
  if (Query == QueryNumMipLevels)
    return {B.getInt32(1), 0};
  if (isFormatQuery(Query))
    return {L.call(Intrinsic::kgpu_uav_resfmt,
                   FixedVectorType::get(B.getInt32Ty(), 2), {Word, Base, Slot}),
            getFormatComponent(Query)};
  return {L.call(Intrinsic::kgpu_uav_resinfo,
                 FixedVectorType::get(B.getInt32Ty(), 3), {Word, Base, Slot}),
          // Behind the other sizes.
          getSizeComponent(Query, /*ArraySize=*/Image.getDimensions())};
}

/// What the program asked for; sizes that the hardware does not have are 0.
static Value *convertAnswer(ImageCallLowering &L, const Answer &A) {
  IRBuilder<> &B = L.B;
  auto *ResultType = cast<FixedVectorType>(L.Call.getType());
  auto *Whole = dyn_cast<FixedVectorType>(A.V->getType());
  Value *Result = Constant::getNullValue(ResultType);
  for (unsigned I = 0; I != ResultType->getNumElements(); ++I) {
    if (Whole && A.First + I >= Whole->getNumElements())
      break;
    Value *Element = Whole ? B.CreateExtractElement(A.V, A.First + I) : A.V;
    Result = B.CreateInsertElement(
        Result, B.CreateZExtOrTrunc(Element, ResultType->getElementType()), I);
  }
  return Result;
}

Value *KGPU::lowerImageQuery(ImageCallLowering &L) {
  const Optional<unsigned> Slot = L.Slots.getImageSlot(L.Call.getArgOperand(0));
  if (!Slot)
    return nullptr;
  const auto Image =
      ImageDescriptor::get(L.Call.getArgOperand(image_query::Descriptor));
  const auto Query =
      ImageQuery(cast<ConstantInt>(L.Call.getArgOperand(image_query::Query))
                     ->getZExtValue());
  return convertAnswer(L, (Image.isReadOnly() ? askTextureUnit : askMemoryUnit)(
                              L, Image, Query, L.B.getInt32(*Slot)));
}
