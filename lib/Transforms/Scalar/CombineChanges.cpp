//===- CombineChanges.cpp - Instructions are combined once ----------------===//

#include "Transforms/Scalar/CombineChanges.h"
#include "IR/KContext.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Intrinsics.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/xxhash.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

//===----------------------------------------------------------------------===//
// What instructions are like
//===----------------------------------------------------------------------===//

static uint64_t mix(uint64_t Hash, uint64_t More) {
  Hash = (Hash ^ More) * 0x9E3779B97F4A7C15;
  return Hash ^ Hash >> 32;
}

/// What is no instruction. Addresses don't count that others may take over
/// during the request.
static uint64_t hashLeaf(const Value &V) {
  if (const auto *A = dyn_cast<Argument>(&V))
    return A->getArgNo();
  return isa<BasicBlock>(V) ? 0 : uintptr_t(&V);
}

/// With the instructions that it depends on over \p Depth steps. Most that can
/// be done with an instruction is only worth it if it has no other readers.
template <unsigned Depth> static uint64_t hash(const Instruction &I) {
  uint64_t Hash =
      I.getOpcode() | I.getRawSubclassOptionalData() << 8 | I.hasOneUse() << 16;
  if constexpr (Depth != 0) {
    if (const auto *Compare = dyn_cast<CmpInst>(&I))
      Hash |= Compare->getPredicate() << 17;
    else if (const auto *Address = dyn_cast<GetElementPtrInst>(&I))
      Hash += uintptr_t(Address->getSourceElementType()) << 17;
    Hash = mix(Hash, uintptr_t(I.getType()));
    for (const Value *V : I.operand_values()) {
      const auto *Operand = dyn_cast<Instruction>(V);
      Hash = mix(Hash, Operand ? hash<Depth - 1>(*Operand) : hashLeaf(*V));
    }
  }
  return Hash;
}

//===----------------------------------------------------------------------===//
// What has been combined
//===----------------------------------------------------------------------===//

CombinedInstructions &CombinedInstructions::of(const Instruction &I) {
  return KContext::of(I.getContext())
      .getManaged<CombinedInstructions>(
          ManagedPointerIds::CombinedInstructionsId);
}

void CombinedInstructions::startList(const Function &F) {
  IsListing = true;
  Name = xxHash64(F.getName());
  HasAliasScopes = F.getParent()->getFunction(
      Intrinsic::getName(Intrinsic::experimental_noalias_scope_decl));
}

void CombinedInstructions::add(const Function &F) {
  for (const Instruction &I : instructions(F))
    Forms.insert(hash<2>(I) + Name);
}

bool CombinedInstructions::has(const Instruction &I) const {
  // All that is done with a variable decides what becomes of it.
  if (Forms.empty() || isa<AllocaInst>(I) || !Forms.count(hash<2>(I) + Name))
    return false;
  // The declaration of a scope goes when nothing on the list is in it.
  if (HasAliasScopes && I.hasMetadataOtherThanDebugLoc())
    return false;
  return !isInstructionTriviallyDead(const_cast<Instruction *>(&I));
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

namespace {

class CombineChanges : public InstructionCombiningPass {
public:
  CombineChanges() : InstructionCombiningPass(/*MaxIterations=*/1) {}
  bool runOnFunction(Function &F) override;
};

} // namespace

bool CombineChanges::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  CombinedInstructions &Combined =
      CombinedInstructions::of(F.getEntryBlock().front());
  Combined.startList(F);
  const bool Changed = InstructionCombiningPass::runOnFunction(F);
  Combined.endList();
  Combined.add(F);
  return Changed;
}

FunctionPass *llvm::createCombineChangesPass() { return new CombineChanges; }
