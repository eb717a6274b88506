//===- ImageQueries.cpp - Lower queries of image sizes and formats --------===//
//
// Lowers queries of an image's properties to queries of the hardware: its size,
// the number of its layers and mip levels, and the order and type of its
// channels. The texture unit answers them for read-only images, and the memory
// unit for others, of which it only accesses one mip level.
//
// Most hardware queries return all sizes, or all properties of the format, in
// one vector. This file extracts the components that the program needs, whose
// order depends on the unit. It also converts the results of queries that the
// driver has lowered, if they don't have the type that the hardware returns.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Images/ImageLowering.h"
#include <array>

using namespace llvm;
using namespace llvm::KGPU;

namespace {
/// The result of a hardware query, and its component for each element of the
/// program's result.
struct QueryResult {
  Value *V;
  std::array<unsigned, 4> Components;
};
} // namespace

/// The components of \p V from \p First on.
static QueryResult getComponentsFrom(Value *V, unsigned First) {
  return {V, {First, First + 1, First + 2, First + 3}};
}

static bool isFormatQuery(ImageQuery Query) {
  return Query == QueryChannelOrder || Query == QueryChannelDataType ||
         Query == QueryNumMipLevels;
}

// Channel data type, channel order, and the number of mip levels. The memory
// unit doesn't return the latter, since it only accesses the first level.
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

/// For shaders, which query all sizes together. The texture unit returns the
/// number of layers last.
static QueryResult getTextureSizes(Value *V, bool IsArray,
                                   unsigned Dimensions) {
  if (!IsArray)
    return getComponentsFrom(V, 0);
  return Dimensions == OneDimension ? QueryResult{V, {0, 3, 2, 3}}
                                    : QueryResult{V, {0, 1, 3, 3}};
}

static QueryResult queryTextureUnit(ImageCallLowering &L,
                                    const ImageDescriptor &Image,
                                    ImageQuery Query, Value *Slot) {
  IRBuilder<> &B = L.B;
  Type *FourShorts = FixedVectorType::get(B.getInt16Ty(), 4);
  Value *Base = L.Call.getArgOperand(image_query::Base);
  Constant *Word =
      L.getAttributes(TextureAttributes::encode(Image, L.IsBindless));
  if (isFormatQuery(Query))
    return getComponentsFrom(
        L.call(Intrinsic::kgpu_texture_getinfo, FourShorts, {Word, Base, Slot}),
        getFormatComponent(Query));
  if (Image.Kind == Image1dBuffer)
    return getComponentsFrom(L.call(Intrinsic::kgpu_texture_getbuf,
                                    B.getInt32Ty(), {Word, Base, Slot}),
                             0);
  Value *Sizes = L.call(Intrinsic::kgpu_texture_getsize, FourShorts,
                        {Word, Base, Slot, B.getInt32(0)});
  return L.Slots
             ? getComponentsFrom(Sizes,
                                 getSizeComponent(Query, /*ArraySize=*/3))
             : getTextureSizes(Sizes, Image.isArray(), Image.getDimensions());
}

static QueryResult queryMemoryUnit(ImageCallLowering &L,
                                   const ImageDescriptor &Image,
                                   ImageQuery Query, Value *Slot) {
  IRBuilder<> &B = L.B;
  Value *Base = L.Call.getArgOperand(image_query::Base);
  Constant *Word =
      L.getAttributes(MemoryImageAttributes::encode(Image, L.IsBindless));
  if (Query == QueryNumMipLevels)
    return getComponentsFrom(B.getInt32(1), 0);
  if (isFormatQuery(Query))
    return getComponentsFrom(L.call(Intrinsic::kgpu_uav_resfmt,
                                    FixedVectorType::get(B.getInt32Ty(), 2),
                                    {Word, Base, Slot}),
                             getFormatComponent(Query));
  Value *Sizes =
      L.call(Intrinsic::kgpu_uav_resinfo,
             FixedVectorType::get(B.getInt32Ty(), 3), {Word, Base, Slot});
  // The number of layers follows the other sizes.
  return getComponentsFrom(
      Sizes, L.Slots
                 ? getSizeComponent(Query, /*ArraySize=*/Image.getDimensions())
                 : 0);
}

/// Converts \p A to the type that the program expects. Sizes that the hardware
/// doesn't return are 0.
static Value *convertResult(ImageCallLowering &L, const QueryResult &A) {
  IRBuilder<> &B = L.B;
  Type *ResultType = L.Call.getType(), *T = ResultType->getScalarType();
  const auto *Vector = dyn_cast<FixedVectorType>(A.V->getType());
  const auto GetElement = [&](unsigned N) -> Value * {
    if (Vector && A.Components[N] >= Vector->getNumElements())
      return Constant::getNullValue(T);
    Value *V = Vector ? B.CreateExtractElement(A.V, A.Components[N]) : A.V;
    return T->isFloatingPointTy() ? B.CreateFPCast(V, T)
                                  : B.CreateZExtOrTrunc(V, T);
  };
  const auto *ResultVector = dyn_cast<FixedVectorType>(ResultType);
  if (!ResultVector)
    return GetElement(0);
  Value *Result = Constant::getNullValue(ResultType);
  for (unsigned N = 0; N != std::min(ResultVector->getNumElements(), 4u); ++N)
    Result = B.CreateInsertElement(Result, GetElement(N), N);
  return Result;
}

/// Divides the number of layers by 6: the hardware counts the faces of cubes.
static Value *countCubes(IRBuilder<> &B, Value *Sizes) {
  constexpr unsigned Layers = 2, Faces = 6;
  Value *Cubes =
      B.CreateUDiv(B.CreateExtractElement(Sizes, Layers),
                   ConstantInt::get(Sizes->getType()->getScalarType(), Faces));
  return B.CreateInsertElement(Sizes, Cubes, Layers);
}

Value *KGPU::lowerImageQuery(ImageCallLowering &L) {
  if (isSamplerQuery(L.Call)) {
    Value *Number = L.Slots->getSamplerNumber(L.arg(image_query::Image));
    return Number ? convertResult(L, getComponentsFrom(Number, 0)) : nullptr;
  }
  Value *Slot = L.getImageSlot(image_query::Index);
  if (!Slot)
    return nullptr;
  auto Image =
      ImageDescriptor::get(L.Call.getArgOperand(image_query::Descriptor));
  const auto Query =
      ImageQuery(cast<ConstantInt>(L.Call.getArgOperand(image_query::Query))
                     ->getZExtValue());
  const bool HasCubes = Image.Kind == ImageCubeArray &&
                        (Query == QueryDim || Query == QuerySizes);
  if (HasCubes)
    Image.Kind = Image2dArray;
  Value *QueryResult = convertResult(
      L, (Image.isReadOnly() ? queryTextureUnit
                             : queryMemoryUnit)(L, Image, Query, Slot));
  return HasCubes ? countCubes(L.B, QueryResult) : QueryResult;
}

/// Uses the argument without casts, by which instruction selection finds the
/// height. Casts may be replaced by slots.
Value *KGPU::lowerTensorHeight(ImageCallLowering &L) {
  auto *Tensor = const_cast<Value *>(findResource(L.arg(0)));
  return L.call(Intrinsic::kgpu_get_tensor_height, Tensor->getType(), Tensor);
}

//===----------------------------------------------------------------------===//
// Queries that the driver has lowered
//===----------------------------------------------------------------------===//

/// The type of the hardware's result for a query; null for other calls.
static Type *getHardwareType(const CallInst &Call) {
  LLVMContext &C = Call.getContext();
  const auto GetVector = [](Type *T, unsigned Count) {
    return FixedVectorType::get(T, Count);
  };
  switch (getIntrinsicID(Call)) {
  case Intrinsic::kgpu_texture_getsize:
  case Intrinsic::kgpu_texture_getinfo:
    return GetVector(Type::getInt16Ty(C), 4);
  case Intrinsic::kgpu_texture_getbuf:
    return Type::getInt32Ty(C);
  case Intrinsic::kgpu_texture_getlod:
    return GetVector(Type::getFloatTy(C), 2);
  case Intrinsic::kgpu_texture_getpos:
    return GetVector(Type::getHalfTy(C), 2);
  case Intrinsic::kgpu_uav_resinfo:
    return GetVector(Type::getInt32Ty(C), 3);
  default:
    return nullptr;
  }
}

bool KGPU::needsResultCast(const CallInst &Call) {
  Type *T = getHardwareType(Call);
  return T && T != Call.getType();
}

Value *KGPU::lowerQueryResult(ImageCallLowering &L) {
  const unsigned Id = getIntrinsicID(L.Call);
  SmallVector<Value *, 5> Arguments(L.Call.args());
  SmallVector<Type *, 2> Types = {getHardwareType(L.Call)};
  if (Id == Intrinsic::kgpu_texture_getlod)
    Types.push_back(L.arg(texture_getlod::Coordinates)->getType());
  Value *V = L.call(Id, Types, Arguments);
  const uint64_t Word = getResourceAttributes(L.Call);
  return convertResult(
      L, Id == Intrinsic::kgpu_texture_getsize
             ? getTextureSizes(V, TextureAttributes::IsArray.get(Word),
                               TextureAttributes::Dimensions.get(Word))
             : getComponentsFrom(V, 0));
}
