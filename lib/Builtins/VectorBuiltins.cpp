//===- VectorBuiltins.cpp - Lower vector accesses and shuffles ------------===//
//
// Also prefetches, and casts and queries of generic pointers.
//
//===----------------------------------------------------------------------===//

#include "Builtins/BuiltinCall.h"
#include "Chip/TargetFeatures.h"
#include "IR/AddressSpaces.h"

using namespace llvm;
using namespace llvm::KGPU;

static unsigned getCount(const Type *T) {
  const auto *Vector = dyn_cast<FixedVectorType>(T);
  return Vector ? Vector->getNumElements() : 1;
}

//===----------------------------------------------------------------------===//
// Loads and stores
//===----------------------------------------------------------------------===//

/// Returns the address of vector \p Index in the array at \p Pointer. Vectors
/// are \p Stride elements apart, regardless of their alignment.
static Value *getVectorPointer(const BuiltinCall &C, Value *Pointer,
                               Value *Index, unsigned Stride, Type *Data) {
  IRBuilder<> &B = C.B;
  Value *First = B.CreateMul(Index, ConstantInt::get(Index->getType(), Stride));
  Value *Addr = B.CreateInBoundsGEP(Data->getScalarType(), Pointer, First);
  return B.CreateBitCast(
      Addr, Data->getPointerTo(Pointer->getType()->getPointerAddressSpace()));
}

static Align getElementAlign(const Type *Data) {
  return Align(Data->getScalarSizeInBits() / 8);
}

static Value *emitVLoad(const BuiltinCall &C) {
  return C.B.CreateAlignedLoad(C.ResultType,
                               getVectorPointer(C, C.arg(1), C.arg(0),
                                                getCount(C.ResultType),
                                                C.ResultType),
                               getElementAlign(C.ResultType));
}

static Value *emitVStore(const BuiltinCall &C) {
  Type *Data = C.argType(0);
  return C.B.CreateAlignedStore(
      C.arg(0), getVectorPointer(C, C.arg(2), C.arg(1), getCount(Data), Data),
      getElementAlign(Data));
}

/// vloada_half3 and vstorea_half3 access arrays with the stride of half4.
template <bool IsAligned> static unsigned getHalfStride(const Type *Data) {
  const unsigned Count = getCount(Data);
  return IsAligned && Count == 3 ? 4 : Count;
}

template <bool IsAligned> static Align getHalfAlign(const Type *Data) {
  return Align(IsAligned ? 2 * getHalfStride<true>(Data) : 2);
}

template <bool IsAligned> static Value *emitVLoadHalf(const BuiltinCall &C) {
  Type *Half = C.ResultType->getWithNewType(C.B.getHalfTy());
  Value *Addr = getVectorPointer(C, C.arg(1), C.arg(0),
                                 getHalfStride<IsAligned>(Half), Half);
  return C.B.CreateFPExt(
      C.B.CreateAlignedLoad(Half, Addr, getHalfAlign<IsAligned>(Half)),
      C.ResultType);
}

template <bool IsAligned> static Value *emitVStoreHalf(const BuiltinCall &C) {
  const StringRef Name = C.Function.getFamilyName();
  unsigned Rounding = getTargetFeatures().getValue(KV_FLOAT_TO_HALF_ROUNDING);
  const StringRef Suffixes[] = {"_rtz", "_rte", "_rtp", "_rtn"};
  for (unsigned I = 0; I != std::size(Suffixes); ++I)
    if (Name.endswith(Suffixes[I]))
      Rounding = I;

  Type *Half = C.argType(0)->getWithNewType(C.B.getHalfTy());
  Value *Data = C.call(Intrinsic::kstr_f322f16, {Half, C.argType(0)},
                       {C.arg(0), C.B.getFalse(), C.B.getInt8(Rounding)});
  Value *Addr = getVectorPointer(C, C.arg(2), C.arg(1),
                                 getHalfStride<IsAligned>(Half), Half);
  return C.B.CreateAlignedStore(Data, Addr, getHalfAlign<IsAligned>(Half));
}

/// Prefetches are only hints. There is no instruction for 64-bit elements.
static Value *emitPrefetch(const BuiltinCall &C) {
  Type *Data = C.argType(0)->getNonOpaquePointerElementType();
  if (Data->getScalarSizeInBits() == 64)
    return nullptr;
  const unsigned Id = Data->isVectorTy()          ? Intrinsic::opencl_prefetchv
                      : Data->isFloatingPointTy() ? Intrinsic::opencl_prefetchf
                                                  : Intrinsic::opencl_prefetchi;
  return C.call(Id,
                {C.arg(0), C.B.CreateZExtOrTrunc(C.arg(1), C.B.getInt32Ty())});
}

//===----------------------------------------------------------------------===//
// Shuffles
//===----------------------------------------------------------------------===//

/// Uses only the lowest bits of a mask element, as many as an index into
/// \p Source has.
static Value *shuffle(const BuiltinCall &C, Value *Source, Value *Mask) {
  IRBuilder<> &B = C.B;
  const unsigned Elements = getCount(Source->getType());
  Value *Result = PoisonValue::get(C.ResultType);
  for (unsigned I = 0; I != getCount(C.ResultType); ++I) {
    Value *Index = B.CreateExtractElement(Mask, I);
    Index = B.CreateAnd(B.CreateZExtOrTrunc(Index, B.getInt32Ty()),
                        B.getInt32(Elements - 1));
    Result =
        B.CreateInsertElement(Result, B.CreateExtractElement(Source, Index), I);
  }
  return Result;
}

static Value *emitShuffle(const BuiltinCall &C) {
  return shuffle(C, C.arg(0), C.arg(1));
}

static Value *emitShuffle2(const BuiltinCall &C) {
  SmallVector<int, 32> All(2 * getCount(C.argType(0)));
  std::iota(All.begin(), All.end(), 0);
  return shuffle(C, C.B.CreateShuffleVector(C.arg(0), C.arg(1), All), C.arg(2));
}

//===----------------------------------------------------------------------===//
// Generic pointers
//===----------------------------------------------------------------------===//

/// The cast returns null for pointers to other address spaces.
static Value *emitToSpace(const BuiltinCall &C) {
  return C.B.CreateAddrSpaceCast(C.arg(0), C.ResultType);
}

/// Returns the fence flag for the address space that the pointer points to.
static Value *emitGetFence(const BuiltinCall &C) {
  IRBuilder<> &B = C.B;
  const auto IsIn = [&](unsigned Space) -> Value * {
    const unsigned Known = C.argType(0)->getPointerAddressSpace();
    if (Known != GENERIC_ADDR_SPACE)
      return B.getInt1(Known == Space);
    return B.CreateIsNotNull(
        B.CreateAddrSpaceCast(C.arg(0), B.getInt8PtrTy(Space)));
  };
  return B.CreateSelect(
      IsIn(GLOBAL_ADDR_SPACE), B.getInt32(2),
      B.CreateSelect(IsIn(LOCAL_ADDR_SPACE), B.getInt32(1), B.getInt32(0)));
}

ArrayRef<BuiltinFamilyEmitter> KGPU::getVectorEmitters() {
#define WIDTHS(NAME, SUFFIX, EMIT)                                             \
  {NAME "2" SUFFIX, EMIT}, {NAME "3" SUFFIX, EMIT}, {NAME "4" SUFFIX, EMIT},   \
      {NAME "8" SUFFIX, EMIT}, {                                               \
    NAME "16" SUFFIX, EMIT                                                     \
  }
#define HALF(NAME, SUFFIX, EMIT) {NAME SUFFIX, EMIT}, WIDTHS(NAME, SUFFIX, EMIT)
#define HALF_STORES(SUFFIX)                                                    \
  HALF("vstore_half", SUFFIX, emitVStoreHalf<false>),                          \
      HALF("vstorea_half", SUFFIX, emitVStoreHalf<true>)
  static constexpr BuiltinFamilyEmitter Emitters[] = {
      {"vload", emitVLoad},
      {"vstore", emitVStore},
      WIDTHS("vload", "", emitVLoad),
      WIDTHS("vstore", "", emitVStore),
      HALF("vload_half", "", emitVLoadHalf<false>),
      HALF("vloada_half", "", emitVLoadHalf<true>),
      HALF_STORES(""),
      HALF_STORES("_rte"),
      HALF_STORES("_rtz"),
      HALF_STORES("_rtp"),
      HALF_STORES("_rtn"),
      {"prefetch", emitPrefetch},
      {"shuffle", emitShuffle},
      {"shuffle2", emitShuffle2},
      {"__to_global", emitToSpace},
      {"__to_local", emitToSpace},
      {"__to_private", emitToSpace},
      {"get_fence", emitGetFence},
  };
#undef WIDTHS
#undef HALF
#undef HALF_STORES
  return Emitters;
}
