//===- AtomicCoalesce.cpp - One atomic access for four lanes --------------===//
//
// Where all lanes change one word of local memory, four neighbours first put
// together what they add, and one of them does it for all.
//
//   call @llvm.atomic.load.add(%p, %x)
//
// becomes
//
//     ; %sum of %x from four lanes, by shuffles
//     %first = icmp eq (and %lane, 3), 0
//     %some = icmp ne %sum, 0
//     br (and %first, %some), %add, %next
//   add:
//     call @llvm.atomic.load.add(%p, %sum)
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

/// How values come together. Changes of nothing need no access at all.
struct Combination {
  unsigned Operator = 0; ///< of the IR; 0 for an intrinsic
  unsigned Intrinsic = 0;
  enum { None, Zero, AllBits } Nothing = None;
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

/// The program's functions arrive as calls, those of other front ends as
/// instructions of the IR.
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

/// Whether each four neighbouring lanes of \p F run together.
static bool hasWholeFours(const Function &F) {
  const NamedMDNode *Sizes =
      F.getParent()->getNamedMetadata("kgpu.workgroup.size");
  const auto *Size = Sizes && Sizes->getNumOperands() == 1 &&
                             Sizes->getOperand(0)->getNumOperands()
                         ? mdconst::dyn_extract_or_null<ConstantInt>(
                               Sizes->getOperand(0)->getOperand(0))
                         : nullptr;
  // The last groups of a kernel's range may be smaller.
  return Size && Size->getZExtValue() % 8 == 0 &&
         (!isOpenclKernelFunction(F) ||
          F.getFnAttribute("uniform-work-group-size").getValueAsBool());
}

/// The places of pointer and value are the same in calls and instructions.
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

/// \p V of this lane and of the next three together.
static Value *combineFour(IRBuilder<> &B, Value *V, const Combination &How) {
  Module *M = B.GetInsertBlock()->getModule();
  Type *T = V->getType();
  for (const unsigned Distance : {1, 2}) {
    Value *Other = B.CreateCall(
        KGPU::getDeclaration(M, Intrinsic::kgpu_ishuffle, {T, T, T}),
        {V, B.getInt32(Distance), B.getInt32(WholeWave), V,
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
  BasicBlock *Before = Atomic.getParent();
  Module *M = Atomic.getModule();
  IRBuilder<> B(&Before->getParent()->getEntryBlock().front());
  Value *Lane =
      B.CreateCall(KGPU::getDeclaration(M, Intrinsic::kgpu_get_fiber_id));

  B.SetInsertPoint(&Atomic);
  Value *All = combineFour(B, Atomic.getOperand(ValueOperand), How);
  Value *Execute = B.CreateICmpEQ(B.CreateAnd(Lane, 3), B.getInt32(0));
  if (How.Nothing != Combination::None)
    Execute = B.CreateAnd(
        Execute,
        B.CreateICmpNE(All, How.Nothing == Combination::Zero
                                ? Constant::getNullValue(All->getType())
                                : Constant::getAllOnesValue(All->getType())));
  Atomic.setOperand(ValueOperand, All);

  BasicBlock *One = Before->splitBasicBlock(&Atomic, "atomicBB");
  BasicBlock *Next = One->splitBasicBlock(Atomic.getNextNode(), "nextBB");
  B.SetInsertPoint(Before->getTerminator());
  B.CreateCondBr(Execute, One, Next);
  Before->getTerminator()->eraseFromParent();
  B.SetInsertPoint(&*Next->getFirstInsertionPt());
  B.CreateCall(KGPU::getDeclaration(M, Intrinsic::kgpu_sub_group_barrier),
               {B.getInt32(1), B.getInt32(5)});
}

bool AtomicCoalescePass::runOnFunction(Function &F) {
  if (!hasWholeFours(F))
    return false;
  const SmallVector<Instruction *, 4> Atomics = findCandidates(F);
  for (Instruction *Atomic : Atomics)
    coalesce(*Atomic);
  return !Atomics.empty();
}
