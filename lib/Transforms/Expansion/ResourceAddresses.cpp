//===- ResourceAddresses.cpp - Lower queries of buffer addresses ----------===//
//
// Lowers an intrinsic by which shaders query the address of a buffer. The
// shader passes the base of the descriptor table and the index of the buffer's
// descriptor in it. This file loads the two descriptor words that contain the
// address, and masks out their other fields.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "IR/AddressSpaces.h"
#include "IR/Metadata/Marks.h"
#include "Transforms/Expansion/ExpandedCall.h"
#include "Transforms/Expansion/UnifiedExpansion.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool>
    KeepLoads("no-ldgk-phy-resource-addr", cl::Hidden, cl::init(true),
              cl::desc("disable ldgk for physical resource addr"));

/// Loads two words of a descriptor, which doesn't change while the shader
/// executes. With \p MayCopy, the preamble can copy them instead.
static Value *readWords(ExpandedCall &E, Value *Table, Value *Offset,
                        uint64_t Start, bool MayCopy) {
  IRBuilder<> &B = E.B;
  auto *Words = FixedVectorType::get(B.getInt32Ty(), 2);
  Type *Pointer = Words->getPointerTo(GLOBAL_ADDR_SPACE);
  if (MayCopy)
    return E.call(Intrinsic::kgpu_load_readonly_memory,
                  {B.CreateIntToPtr(Table, Pointer), Offset, B.getInt32(Start),
                   B.getInt32(8)},
                  {Words, Pointer});
  Value *Descriptor = B.CreateAdd(Table, B.CreateZExt(Offset, B.getInt64Ty()));
  LoadInst *Load = B.CreateAlignedLoad(
      Words,
      B.CreateIntToPtr(B.CreateAdd(Descriptor, B.getInt64(Start)), Pointer),
      Align(4));
  Load->setMetadata(
      Mark::ReadOnlyUniformLoad,
      MDNode::get(B.getContext(), ConstantAsMetadata::get(B.getInt32(1))));
  return Load;
}

/// Loads the address of a buffer from its descriptor.
static Value *lowerResourceAddress(ExpandedCall &E, bool MayCopy) {
  enum { Attributes, Table, Index };
  enum : uint64_t { Aligned = 16, Unaligned = 24 };
  IRBuilder<> &B = E.B;
  const uint64_t Kind =
      cast<ConstantInt>(E.arg(Attributes))->getZExtValue() & 0xFF;
  if (Kind != Aligned && Kind != Unaligned)
    B.getContext().emitError(&E.Call, "Only buffers have an address");
  // The address is in words 0 and 1 of the descriptor, or in words 4 and 5.
  const unsigned FirstWord = getTargetFeatureFlag(KF_HAS_MK6_ENCODING) ? 0 : 4;
  const unsigned Stride = getTargetFeatureValue(KV_DESCRIPTOR_STRIDE);
  Value *Words =
      readWords(E, E.arg(Table), B.CreateMul(E.arg(Index), B.getInt32(Stride)),
                4 * FirstWord, MayCopy);
  // The remaining bits belong to other fields.
  Value *AddressMask = ConstantVector::get(
      {B.getInt32(Kind == Aligned ? ~0x3Fu : ~0u), B.getInt32(0x1FFFF)});
  return B.CreateBitCast(B.CreateAnd(Words, AddressMask), B.getInt64Ty());
}

bool KGPU::lowerCopiedDescriptors(Function &F) {
  SmallVector<CallInst *, 4> Calls;
  if (!KeepLoads)
    for (Instruction &I : instructions(F))
      if (getIntrinsicID(I) == Intrinsic::kgpu_get_physical_resource_addr)
        Calls.push_back(cast<CallInst>(&I));
  for (CallInst *Call : Calls) {
    ExpandedCall E(*Call, /*HasUniformIndex=*/false);
    Call->replaceAllUsesWith(lowerResourceAddress(E, /*MayCopy=*/true));
    Call->eraseFromParent();
  }
  return !Calls.empty();
}

static Value *loadResourceAddress(ExpandedCall &E) {
  return lowerResourceAddress(E, /*MayCopy=*/false);
}

ArrayRef<LoweringRow> KGPU::getResourceAddressLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_get_physical_resource_addr, loadResourceAddress},
  };
  return Rows;
}
