//===- BoundResources.cpp - What shaders read on every path ---------------===//

#include "CodeGen/Prepare/Preamble/BoundResources.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/Marks.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/CFG.h"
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

BoundResources::Location
BoundResources::getLocation(const Instruction &Access) {
  constexpr int Memory = -2;
  if (isa<LoadInst>(Access) && Access.hasMetadata(Mark::ReadOnlyUniformLoad))
    return {Memory, findBaseAddress(Access.getOperand(0))};
  switch (getIntrinsicID(Access)) {
  case Intrinsic::kgpu_load_readonly_memory:
    return {Memory, Access.getOperand(load_readonly_memory::From)};
  case Intrinsic::kgpu_ldc:
  case Intrinsic::kgpu_scalar_ldc:
    return {
        int(cast<ConstantInt>(Access.getOperand(ldc::Base))->getSExtValue()),
        Access.getOperand(ldc::Slot)};
  default:
    return {Memory, nullptr};
  }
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

BoundResources::BoundResources(Function &F) {
  for (const BasicBlock *Block : findExecuted(F))
    for (const Instruction &I : *Block)
      if (const Location Read = getLocation(I); Read.second)
        Bound.insert(Read);
}

bool BoundResources::mayBeUnbound(const Instruction &Access) const {
  return !Bound.count(getLocation(Access));
}
