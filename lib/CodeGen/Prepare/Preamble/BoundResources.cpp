//===- BoundResources.cpp - Find buffers that are always bound ------------===//

#include "CodeGen/Prepare/Preamble/BoundResources.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/Marks.h"
#include "IR/ValueSearch.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

/// An address and an offset from it. The address is null if the offset isn't
/// constant.
using AddressAndOffset = std::pair<const Value *, int64_t>;

static AddressAndOffset getLoadAddress(const LoadInst &Load) {
  const DataLayout &Layout = Load.getModule()->getDataLayout();
  const Value *Pointer = Load.getPointerOperand();
  APInt Offset(Layout.getIndexTypeSizeInBits(Pointer->getType()), 0);
  const auto *Start =
      dyn_cast<IntToPtrInst>(Pointer->stripAndAccumulateConstantOffsets(
          Layout, Offset, /*AllowNonInbounds=*/true));
  return {Start ? Start->getOperand(0) : nullptr, Offset.getSExtValue()};
}

static AddressAndOffset getReadAddress(const Instruction &Call) {
  using namespace load_readonly_memory;
  const auto *D = dyn_cast<ConstantInt>(Call.getOperand(Distance)),
             *S = dyn_cast<ConstantInt>(Call.getOperand(Start));
  if (!D || !S)
    return {};
  return {Call.getOperand(From),
          (D->getValue() + S->getValue()).getSExtValue()};
}

Optional<ConstantBytes> KGPU::getConstantBytes(const Instruction &Access) {
  AddressAndOffset First;
  if (isa<LoadInst>(Access) && Access.hasMetadata(Mark::ReadOnlyUniformLoad))
    First = getLoadAddress(cast<LoadInst>(Access));
  else if (getIntrinsicID(Access) == Intrinsic::kgpu_load_readonly_memory)
    First = getReadAddress(Access);
  const auto [Address, Begin] = First;
  if (!Address)
    return None;
  const int64_t Size =
      Access.getModule()->getDataLayout().getTypeStoreSize(Access.getType());
  return ConstantBytes{Address, Begin, Begin + Size};
}

Optional<BoundResources::Location>
BoundResources::getLocation(const Instruction &Access) {
  const unsigned Id = getIntrinsicID(Access);
  if (Id != Intrinsic::kgpu_ldc && Id != Intrinsic::kgpu_scalar_ldc)
    return None;
  return Location(
      cast<ConstantInt>(Access.getOperand(ldc::Base))->getSExtValue(),
      Access.getOperand(ldc::Slot));
}

/// The blocks that execute on every path through \p F: those that post-dominate
/// its entry, and successors of branches with metadata that says so.
static SmallPtrSet<const BasicBlock *, 16> findAlwaysExecuted(Function &F) {
  const PostDominatorTree Tree(F);
  SmallPtrSet<const BasicBlock *, 16> Executed = {&F.getEntryBlock()};
  for (BasicBlock &Block : F)
    if (any_of(
            Executed,
            [&](const BasicBlock *E) { return Tree.dominates(&Block, E); }) ||
        any_of(predecessors(&Block), [](const BasicBlock *Pred) {
          return Pred->getTerminator()->getMetadata("assume.branch.executes");
        }))
      Executed.insert(&Block);
  return Executed;
}

/// Whether \p Address is the start of a buffer: constant, or passed by the
/// driver, perhaps in two words. Other addresses may point into the middle of
/// one.
static bool isBufferStart(const Value &Address) {
  return acceptsSources(Address, [](const Value &Source) {
    const auto *I = dyn_cast<Instruction>(&Source);
    if (!I)
      return isa<Constant>(Source) ? Verdict::Accepted : Verdict::Refused;
    if (getIntrinsicID(*I) == Intrinsic::kgpu_global_iget_reg)
      return Verdict::Accepted;
    const bool CombinesWords = I->getOpcode() == Instruction::Or ||
                               I->getOpcode() == Instruction::Shl ||
                               isa<InsertElementInst>(I);
    return CombinesWords || I->isCast() ? Verdict::Open : Verdict::Refused;
  });
}

BoundResources::BoundResources(Function &F) {
  for (const BasicBlock *Block : findAlwaysExecuted(F))
    for (const Instruction &I : *Block)
      add(I);
}

void BoundResources::add(const Instruction &Access) {
  if (const auto Buffer = getLocation(Access))
    Buffers.insert(*Buffer);
  const auto Bytes = getConstantBytes(Access);
  if (!Bytes)
    return;
  int64_t First = Bytes->Begin, Last = Bytes->End;
  if (isBufferStart(*Bytes->Address)) {
    // The size of a buffer is a multiple of a row.
    constexpr unsigned BytesPerRow = 16;
    First = std::min<int64_t>(First, 0);
    Last = alignTo(Last, BytesPerRow);
  }
  auto &[Begin, End] =
      Memory.try_emplace(Bytes->Address, First, Last).first->second;
  Begin = std::min(Begin, First);
  End = std::max(End, Last);
}

bool BoundResources::areBound(const ConstantBytes &Bytes) const {
  const auto [Begin, End] = Memory.lookup(Bytes.Address);
  return Begin <= Bytes.Begin && Bytes.End <= End;
}

bool BoundResources::mayBeUnbound(const Instruction &Access) const {
  if (const auto Buffer = getLocation(Access))
    return !Buffers.count(*Buffer);
  const auto Bytes = getConstantBytes(Access);
  return !Bytes || !areBound(*Bytes);
}
