//===- ResourceAddresses.cpp - Where the data of a resource lies ----------===//

#include "Chip/TargetFeatures.h"
#include "IR/AddressSpaces.h"
#include "IR/Metadata/Marks.h"
#include "Transforms/Expansion/ExpandedCall.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Reads the address from the resource's descriptor, which nobody writes while
/// the shader runs.
static Value *lowerResourceAddress(ExpandedCall &E) {
  enum { Attributes, Table, Index };
  enum : uint64_t { Aligned = 16, Unaligned = 24 };
  IRBuilder<> &B = E.B;
  const uint64_t Kind =
      cast<ConstantInt>(E.arg(Attributes))->getZExtValue() & 0xFF;
  if (Kind != Aligned && Kind != Unaligned)
    B.getContext().emitError(&E.Call, "Only buffers have an address");
  // The words of the address are the first ones, or the fifth and sixth.
  const unsigned FirstWord = getTargetFeatureFlag(KF_HAS_MK6_ENCODING) ? 0 : 4;
  const unsigned Stride = getTargetFeatureValue(KV_DESCRIPTOR_STRIDE);
  Value *Descriptor = B.CreateAdd(
      E.arg(Table), B.CreateZExt(B.CreateMul(E.arg(Index), B.getInt32(Stride)),
                                 B.getInt64Ty()));
  auto *Words = FixedVectorType::get(B.getInt32Ty(), 2);
  LoadInst *Load = B.CreateAlignedLoad(
      Words,
      B.CreateIntToPtr(B.CreateAdd(Descriptor, B.getInt64(4 * FirstWord)),
                       Words->getPointerTo(GLOBAL_ADDR_SPACE)),
      Align(4));
  Load->setMetadata(
      Mark::ReadOnlyUniformLoad,
      MDNode::get(B.getContext(), ConstantAsMetadata::get(B.getInt32(1))));
  // Other facts share the words.
  Value *Used = ConstantVector::get(
      {B.getInt32(Kind == Aligned ? ~0x3Fu : ~0u), B.getInt32(0x1FFFF)});
  return B.CreateBitCast(B.CreateAnd(Load, Used), B.getInt64Ty());
}

ArrayRef<LoweringRow> KGPU::getResourceAddressLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_get_physical_resource_addr, lowerResourceAddress},
  };
  return Rows;
}
