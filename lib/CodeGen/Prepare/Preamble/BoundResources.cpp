//===- BoundResources.cpp - What shaders read on every path ---------------===//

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

/// An address and a distance from it. Without an address where only the running
/// shader knows the distance.
using Place = std::pair<const Value *, int64_t>;

static Place getLoadedPlace(const LoadInst &Load) {
  const DataLayout &Layout = Load.getModule()->getDataLayout();
  const Value *Pointer = Load.getPointerOperand();
  APInt Distance(Layout.getIndexTypeSizeInBits(Pointer->getType()), 0);
  const auto *Start =
      dyn_cast<IntToPtrInst>(Pointer->stripAndAccumulateConstantOffsets(
          Layout, Distance, /*AllowNonInbounds=*/true));
  return {Start ? Start->getOperand(0) : nullptr, Distance.getSExtValue()};
}

static Place getReadPlace(const Instruction &Call) {
  using namespace load_readonly_memory;
  const auto *D = dyn_cast<ConstantInt>(Call.getOperand(Distance)),
             *S = dyn_cast<ConstantInt>(Call.getOperand(Start));
  if (!D || !S)
    return {};
  return {Call.getOperand(From),
          (D->getValue() + S->getValue()).getSExtValue()};
}

Optional<ConstantBytes> KGPU::getConstantBytes(const Instruction &Access) {
  Place First;
  if (isa<LoadInst>(Access) && Access.hasMetadata(Mark::ReadOnlyUniformLoad))
    First = getLoadedPlace(cast<LoadInst>(Access));
  else if (getIntrinsicID(Access) == Intrinsic::kgpu_load_readonly_memory)
    First = getReadPlace(Access);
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

/// The blocks that run whenever \p F does, as far as it tells.
static SmallPtrSet<const BasicBlock *, 16> findExecuted(Function &F) {
  const PostDominatorTree Tree(F);
  SmallPtrSet<const BasicBlock *, 16> Executed = {&F.getEntryBlock()};
  for (BasicBlock &Block : F)
    if (any_of(
            Executed,
            [&](const BasicBlock *E) { return Tree.dominates(&Block, E); }) ||
        any_of(predecessors(&Block), [](const BasicBlock *Before) {
          return Before->getTerminator()->getMetadata("assume.branch.executes");
        }))
      Executed.insert(&Block);
  return Executed;
}

/// Whether \p Address is one that the driver passes, perhaps in two words: the
/// start of a buffer. Others may lead anywhere into one.
static bool isPassed(const Value &Address) {
  return acceptsSources(Address, [](const Value &Source) {
    const auto *I = dyn_cast<Instruction>(&Source);
    if (!I)
      return isa<Constant>(Source) ? Verdict::Accepted : Verdict::Refused;
    if (getIntrinsicID(*I) == Intrinsic::kgpu_global_iget_reg)
      return Verdict::Accepted;
    const bool JoinsWords = I->getOpcode() == Instruction::Or ||
                            I->getOpcode() == Instruction::Shl ||
                            isa<InsertElementInst>(I);
    return JoinsWords || I->isCast() ? Verdict::Open : Verdict::Refused;
  });
}

BoundResources::BoundResources(Function &F) {
  for (const BasicBlock *Block : findExecuted(F))
    for (const Instruction &I : *Block)
      add(I);
}

void BoundResources::add(const Instruction &Access) {
  if (const auto Buffer = getLocation(Access))
    Tables.insert(*Buffer);
  const auto Bytes = getConstantBytes(Access);
  if (!Bytes)
    return;
  int64_t First = Bytes->Begin, Last = Bytes->End;
  if (isPassed(*Bytes->Address)) {
    // Buffers consist of rows.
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
    return !Tables.count(*Buffer);
  const auto Bytes = getConstantBytes(Access);
  return !Bytes || !areBound(*Bytes);
}
