//===- BoundResources.cpp - What shaders read on every path ---------------===//

#include "CodeGen/Prepare/Preamble/BoundResources.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/Marks.h"
#include "IR/ValueSearch.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"

using namespace llvm;
using namespace llvm::KGPU;

/// The number that the address \p Pointer was made of; null if it came from
/// elsewhere.
static const Value *findBaseAddress(const Value *Pointer) {
  while (true) {
    if (const auto *Address = dyn_cast<IntToPtrInst>(Pointer))
      return Address->getOperand(0);
    const unsigned Opcode = Operator::getOpcode(Pointer);
    if (Opcode != Instruction::GetElementPtr && Opcode != Instruction::BitCast)
      return nullptr;
    Pointer = cast<Operator>(Pointer)->getOperand(0);
  }
}

Optional<ConstantBytes> KGPU::getConstantBytes(const Instruction &Access) {
  using namespace load_readonly_memory;
  if (getIntrinsicID(Access) != Intrinsic::kgpu_load_readonly_memory)
    return None;
  const auto *D = dyn_cast<ConstantInt>(Access.getOperand(Distance)),
             *S = dyn_cast<ConstantInt>(Access.getOperand(Start));
  if (!D || !S)
    return None;
  const int64_t Begin = (D->getValue() + S->getValue()).getSExtValue(),
                Size = Access.getModule()->getDataLayout().getTypeStoreSize(
                    Access.getType());
  return ConstantBytes{Access.getOperand(From), Begin, Begin + Size};
}

Optional<BoundResources::Location>
BoundResources::getLocation(const Instruction &Access) {
  constexpr int Memory = -2;
  if (isa<LoadInst>(Access) && Access.hasMetadata(Mark::ReadOnlyUniformLoad))
    if (const Value *Address = findBaseAddress(Access.getOperand(0)))
      return Location(Memory, Address);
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
