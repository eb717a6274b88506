//===- ResourceAddresses.cpp - Where the data of a resource lies ----------===//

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

/// Two words of a descriptor, which nobody writes while the shader runs.
static Value *readWords(ExpandedCall &E, Value *Table, Value *Distance,
                        uint64_t Start) {
  IRBuilder<> &B = E.B;
  auto *Words = FixedVectorType::get(B.getInt32Ty(), 2);
  Type *Pointer = Words->getPointerTo(GLOBAL_ADDR_SPACE);
  if (!KeepLoads)
    return E.call(Intrinsic::kgpu_load_readonly_memory,
                  {B.CreateIntToPtr(Table, Pointer), Distance,
                   B.getInt32(Start), B.getInt32(8)},
                  {Words, Pointer});
  Value *Descriptor =
      B.CreateAdd(Table, B.CreateZExt(Distance, B.getInt64Ty()));
  LoadInst *Load = B.CreateAlignedLoad(
      Words,
      B.CreateIntToPtr(B.CreateAdd(Descriptor, B.getInt64(Start)), Pointer),
      Align(4));
  Load->setMetadata(
      Mark::ReadOnlyUniformLoad,
      MDNode::get(B.getContext(), ConstantAsMetadata::get(B.getInt32(1))));
  return Load;
}

/// Reads the address from the resource's descriptor.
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
  Value *Words =
      readWords(E, E.arg(Table), B.CreateMul(E.arg(Index), B.getInt32(Stride)),
                4 * FirstWord);
  // Other facts share the words.
  Value *Used = ConstantVector::get(
      {B.getInt32(Kind == Aligned ? ~0x3Fu : ~0u), B.getInt32(0x1FFFF)});
  return B.CreateBitCast(B.CreateAnd(Words, Used), B.getInt64Ty());
}

bool KGPU::lowerCopiedDescriptors(Function &F) {
  SmallVector<CallInst *, 4> Calls;
  if (!KeepLoads)
    for (Instruction &I : instructions(F))
      if (getIntrinsicID(I) == Intrinsic::kgpu_get_physical_resource_addr)
        Calls.push_back(cast<CallInst>(&I));
  for (CallInst *Call : Calls) {
    ExpandedCall E(*Call, /*HasUniformIndex=*/false);
    Call->replaceAllUsesWith(lowerResourceAddress(E));
    Call->eraseFromParent();
  }
  return !Calls.empty();
}

ArrayRef<LoweringRow> KGPU::getResourceAddressLowerings() {
  static constexpr LoweringRow Rows[] = {
      {Intrinsic::kgpu_get_physical_resource_addr, lowerResourceAddress},
  };
  return Rows;
}
