//===- GlobalAccesses.cpp - Raise memory intrinsics to loads and stores ---===//
//
// Replaces the intrinsics by which drivers access global memory with plain
// loads and stores, which other passes can optimise. The operands of the
// intrinsics are those of the hardware's load and store instructions: a base,
// an index, and constants that are the offset or the scale. IndexedAccesses.cpp
// folds the address arithmetic into such operands again where that is
// profitable.
//
// Also expands vstore_half, which converts floats to halves and stores them.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

/// The address of an access of type \p Data. The arguments from \p Base on are
/// a pointer, an index and two constants, whose meaning depends on the chip:
/// the offset is index + constant in bytes, or index * constant + component in
/// elements.
static Value *getAddress(ExpandedCall &E, unsigned Base, Type *Data) {
  IRBuilder<> &B = E.B;
  Value *Address = E.arg(Base), *Index = E.arg(Base + 1),
        *Constant = E.arg(Base + 2), *Component = E.arg(Base + 3);
  const unsigned Space = Address->getType()->getPointerAddressSpace();
  Type *Unit = Address->getType()->getPointerElementType()->getScalarType();
  Value *Offset;
  if (getTargetFeatureFlag(KF_VEC_CONST_BASE)) {
    Unit = B.getInt8Ty();
    Offset = B.CreateAdd(Index, Constant);
  } else {
    Offset = B.CreateAdd(B.CreateMul(Index, Constant), Component);
  }
  return B.CreateBitCast(
      B.CreateGEP(Unit, B.CreateBitCast(Address, Unit->getPointerTo(Space)),
                  Offset),
      Data->getPointerTo(Space));
}

static Align getAlign(Type *Data) {
  return Align(divideCeil(Data->getScalarSizeInBits(), 8));
}

static Value *load(ExpandedCall &E) {
  Type *Data = E.Call.getType();
  LoadInst *Load =
      E.B.CreateAlignedLoad(Data, getAddress(E, 0, Data), getAlign(Data));
  Load->copyMetadata(E.Call);
  return Load;
}

static Value *store(ExpandedCall &E) {
  Value *Data = E.arg(0);
  Type *T = Data->getType();
  return E.B.CreateAlignedStore(Data, getAddress(E, 1, T), getAlign(T));
}

/// Converts floats to half and stores them. The offset is in units of the whole
/// vector.
static Value *storeHalves(ExpandedCall &E) {
  IRBuilder<> &B = E.B;
  Value *Data = E.arg(0), *Address = E.arg(2);
  Type *T = Data->getType()->getWithNewType(B.getHalfTy());
  Value *First = B.CreateBitCast(
      Address, T->getPointerTo(Address->getType()->getPointerAddressSpace()));
  return B.CreateAlignedStore(B.CreateFPTrunc(Data, T),
                              B.CreateGEP(T, First, E.arg(1)), Align(2));
}

ArrayRef<LoweringRow> KGPU::getGlobalAccessLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_fldga, load},
      {Intrinsic::kgpu_ildga, load},
      {Intrinsic::kgpu_uldga, load},
      {Intrinsic::kgpu_fstga, store},
      {Intrinsic::kgpu_stga, store},
      {Intrinsic::opencl_vstore_half, storeHalves},
      {Intrinsic::opencl_vstore_half2, storeHalves},
      {Intrinsic::opencl_vstore_half4, storeHalves},
      {Intrinsic::opencl_vstore_half8, storeHalves},
      {Intrinsic::opencl_vstore_half16, storeHalves},
  };
  return Rows;
}
