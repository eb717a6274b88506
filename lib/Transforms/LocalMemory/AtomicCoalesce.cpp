//===- AtomicCoalesce.cpp - Combine atomics of four lanes -----------------===//
//
// Reduces the number of atomic operations on local memory. If all lanes modify
// the same word and don't use the old value, every four adjacent lanes first
// combine their operands by shuffles. Then one of them executes the atomic
// operation for all. Additions and bitwise operations that would change nothing
// are skipped:
//
//   call @llvm.atomic.load.add(%p, %x)
// becomes
//     ; %sum of %x from four lanes, by shuffles
//     %first = icmp eq (and %lane, 3), 0
//     %some = icmp ne %sum, 0
//     br (and %first, %some), %add, %next
//   add:
//     call @llvm.atomic.load.add(%p, %sum)
//
// All four lanes have to be active. So this only changes code that all lanes
// execute together, in programs whose work-groups all have a known size that is
// a multiple of eight, and so of four.
//
//===----------------------------------------------------------------------===//

#include "Analysis/DivergentBlocks.h"
#include "Analysis/Uniformity.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "Passes.h"
#include "Transforms/LocalMemory/LocalMemoryPasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

class AtomicCoalescePass : public FunctionPass {
public:
  static char ID;
  AtomicCoalescePass() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};

/// How operands are combined, and the operand that changes nothing.
struct Combination {
  unsigned Operator = 0; ///< Opcode of an IR instruction; 0 for an intrinsic.
  unsigned Intrinsic = 0;
  enum { None, Zero, AllBits } Neutral = None;
};

} // namespace

char AtomicCoalescePass::ID;
INITIALIZE_PASS(AtomicCoalescePass, "AtomicCoalesce",
                "Coalesce atomics using shuffles", false, false)

FunctionPass *llvm::createAtomicCoalescePass() {
  return new AtomicCoalescePass;
}

static Optional<Combination> getCombination(AtomicRMWInst::BinOp Operation) {
  switch (Operation) {
  case AtomicRMWInst::Add:
  case AtomicRMWInst::Sub:
    return Combination{Instruction::Add, 0, Combination::Zero};
  case AtomicRMWInst::And:
    return Combination{Instruction::And, 0, Combination::AllBits};
  case AtomicRMWInst::Or:
    return Combination{Instruction::Or, 0, Combination::Zero};
  case AtomicRMWInst::Xor:
    return Combination{Instruction::Xor, 0, Combination::Zero};
  case AtomicRMWInst::Max:
    return Combination{0, Intrinsic::kgpu_imax};
  case AtomicRMWInst::Min:
    return Combination{0, Intrinsic::kgpu_imin};
  case AtomicRMWInst::UMax:
    return Combination{0, Intrinsic::kgpu_umax};
  case AtomicRMWInst::UMin:
    return Combination{0, Intrinsic::kgpu_umin};
  default:
    return None;
  }
}

/// Built-in functions are lowered to calls, the atomics of other front ends to
/// instructions.
static AtomicRMWInst::BinOp getOperation(const Instruction &I) {
  if (const auto *Atomic = dyn_cast<AtomicRMWInst>(&I))
    return Atomic->getOperation();
  switch (getIntrinsicID(I)) {
  case Intrinsic::atomic_load_add:
    return AtomicRMWInst::Add;
  case Intrinsic::atomic_load_sub:
    return AtomicRMWInst::Sub;
  case Intrinsic::atomic_load_and:
    return AtomicRMWInst::And;
  case Intrinsic::atomic_load_or:
    return AtomicRMWInst::Or;
  case Intrinsic::atomic_load_xor:
    return AtomicRMWInst::Xor;
  case Intrinsic::atomic_load_max:
    return AtomicRMWInst::Max;
  case Intrinsic::atomic_load_min:
    return AtomicRMWInst::Min;
  case Intrinsic::atomic_load_umax:
    return AtomicRMWInst::UMax;
  case Intrinsic::atomic_load_umin:
    return AtomicRMWInst::UMin;
  default:
    return AtomicRMWInst::BAD_BINOP;
  }
}

/// Whether every four adjacent lanes of \p F are always active together, except
/// in divergent control flow. Other functions may be called there.
static bool hasCompleteGroupsOfFour(const Function &F) {
  if (!isEntryFunction(F))
    return false;
  const NamedMDNode *Sizes =
      F.getParent()->getNamedMetadata("kgpu.workgroup.size");
  const auto *Size = Sizes && Sizes->getNumOperands() == 1 &&
                             Sizes->getOperand(0)->getNumOperands()
                         ? mdconst::dyn_extract_or_null<ConstantInt>(
                               Sizes->getOperand(0)->getOperand(0))
                         : nullptr;
  // The last work-groups of a kernel may be smaller.
  return Size && Size->getZExtValue() % 8 == 0 &&
         (!isOpenclKernelFunction(F) ||
          F.getFnAttribute("uniform-work-group-size").getValueAsBool());
}

/// Operands of calls and instructions alike.
enum { PointerOperand, ValueOperand };

static SmallVector<Instruction *, 4> findCandidates(Function &F) {
  SmallVector<Instruction *, 4> Found;
  for (Instruction &I : instructions(F))
    if (getCombination(getOperation(I)) && I.use_empty() &&
        I.getOperand(PointerOperand)->getType()->getPointerAddressSpace() ==
            LOCAL_ADDR_SPACE)
      Found.push_back(&I);
  if (Found.empty())
    return Found;
  const Uniformity Values(F);
  const auto Divergent = findDivergentBlocks(F);
  erase_if(Found, [&](const Instruction *I) {
    return Divergent.contains(I->getParent()) ||
           !Values.isUniform(I->getOperandUse(PointerOperand));
  });
  return Found;
}

/// Combines \p V of this lane and the next three.
static Value *combineFour(IRBuilder<> &B, Value *V, const Combination &How) {
  Module *M = B.GetInsertBlock()->getModule();
  Type *T = V->getType();
  for (const unsigned Offset : {1, 2}) {
    Value *Other = B.CreateCall(
        KGPU::getDeclaration(M, Intrinsic::kgpu_ishuffle, {T, T, T}),
        {V, B.getInt32(Offset), B.getInt32(WholeWave), V,
         B.getInt32(ShuffleDown)});
    V = How.Operator
            ? B.CreateBinOp(Instruction::BinaryOps(How.Operator), Other, V)
            : B.CreateCall(KGPU::getDeclaration(M, How.Intrinsic, T),
                           {Other, V});
  }
  return V;
}

static void coalesce(Instruction &Atomic) {
  const Combination How = *getCombination(getOperation(Atomic));
  BasicBlock *Head = Atomic.getParent();
  Module *M = Atomic.getModule();
  IRBuilder<> B(&Head->getParent()->getEntryBlock().front());
  Value *Lane =
      B.CreateCall(KGPU::getDeclaration(M, Intrinsic::kgpu_get_fiber_id));

  B.SetInsertPoint(&Atomic);
  Value *Combined = combineFour(B, Atomic.getOperand(ValueOperand), How);
  Value *Execute = B.CreateICmpEQ(B.CreateAnd(Lane, 3), B.getInt32(0));
  if (How.Neutral != Combination::None)
    Execute = B.CreateAnd(
        Execute,
        B.CreateICmpNE(Combined,
                       How.Neutral == Combination::Zero
                           ? Constant::getNullValue(Combined->getType())
                           : Constant::getAllOnesValue(Combined->getType())));
  Atomic.setOperand(ValueOperand, Combined);

  BasicBlock *AtomicBlock = Head->splitBasicBlock(&Atomic, "atomicBB");
  BasicBlock *Next =
      AtomicBlock->splitBasicBlock(Atomic.getNextNode(), "nextBB");
  B.SetInsertPoint(Head->getTerminator());
  B.CreateCondBr(Execute, AtomicBlock, Next);
  Head->getTerminator()->eraseFromParent();
  B.SetInsertPoint(&*Next->getFirstInsertionPt());
  B.CreateCall(KGPU::getDeclaration(M, Intrinsic::kgpu_sub_group_barrier),
               {B.getInt32(1), B.getInt32(5)});
}

bool AtomicCoalescePass::runOnFunction(Function &F) {
  if (!hasCompleteGroupsOfFour(F))
    return false;
  const SmallVector<Instruction *, 4> Atomics = findCandidates(F);
  for (Instruction *Atomic : Atomics)
    coalesce(*Atomic);
  return !Atomics.empty();
}
