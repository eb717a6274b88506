//===- GlobalAccesses.cpp - Accesses at a distance from an address --------===//
//
// A driver may hand over the form that the hardware has, with any address and
// any vector. As plain memory accesses they take part in all that follows;
// where the hardware's form pays, they get it back.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Where an access of \p Data starts. Its operands from \p Base on are the
/// address, the index, and two constants.
static Value *getPlace(ExpandedCall &E, unsigned Base, Type *Data) {
  IRBuilder<> &B = E.B;
  Value *Address = E.arg(Base), *Index = E.arg(Base + 1),
        *Constant = E.arg(Base + 2), *Component = E.arg(Base + 3);
  const unsigned Space = Address->getType()->getPointerAddressSpace();
  Type *Unit = Address->getType()->getPointerElementType()->getScalarType();
  Value *Distance;
  if (getTargetFeatureFlag(KF_VEC_CONST_BASE)) {
    Unit = B.getInt8Ty();
    Distance = B.CreateAdd(Index, Constant);
  } else {
    Distance = B.CreateAdd(B.CreateMul(Index, Constant), Component);
  }
  return B.CreateBitCast(
      B.CreateGEP(Unit, B.CreateBitCast(Address, Unit->getPointerTo(Space)),
                  Distance),
      Data->getPointerTo(Space));
}

static Align getAlign(Type *Data) {
  return Align(divideCeil(Data->getScalarSizeInBits(), 8));
}

static Value *load(ExpandedCall &E) {
  Type *Data = E.Call.getType();
  LoadInst *Load =
      E.B.CreateAlignedLoad(Data, getPlace(E, 0, Data), getAlign(Data));
  Load->copyMetadata(E.Call);
  return Load;
}

static Value *store(ExpandedCall &E) {
  Value *Data = E.arg(0);
  Type *T = Data->getType();
  return E.B.CreateAlignedStore(Data, getPlace(E, 1, T), getAlign(T));
}

/// Floats that are half numbers in memory. The offset counts them all together.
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
