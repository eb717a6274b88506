//===- InstructionQueries.cpp - Side effects of GPU intrinsics ------------===//

#include "IR/Intrinsics/InstructionQueries.h"
#include "IR/Intrinsics/ImageAttributes.h"
#include "IR/Intrinsics/IntrinsicCatalogue.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

// Answers questions about instructions, mostly by looking up facts in the table of GPU intrinsics.
// callsIntrinsicWith() does this for single instructions; ids up to last_stock_intrinsic are
// turned away before the table is read. Other queries compare ids or follow operands to recognise
// a pattern. None of them changes the IR, but getConstantArg() can emit an error.
static bool callsIntrinsicWith(const Instruction &I, IntrinsicFact Fact) {
  unsigned Id = getIntrinsicID(I);
  return Id > Intrinsic::last_stock_intrinsic &&
         getIntrinsicRecord(Id).Facts & Fact;
}

bool llvm::KGPUIntrinsicCanBeDeleted(const Instruction &I) {
  return callsIntrinsicWith(I, Deletable);
}

bool llvm::isAtomicInstruction(const Instruction &I) {
  return callsIntrinsicWith(I, Atomic);
}

bool llvm::isSubgroupInstructionThatDependsOnWhoAreActive(
    const Instruction &I) {
  return callsIntrinsicWith(I, DependsOnLanes);
}

bool llvm::isSharedInstruction(const Instruction &I) {
  // A row that is only marked as Atomic or DependsOnLanes counts, too, so it needn't be marked as
  // Shared as well.
  return callsIntrinsicWith(I, Shared) || callsIntrinsicWith(I, Atomic) ||
         callsIntrinsicWith(I, DependsOnLanes);
}

bool llvm::dependsOnWaveSize(const Module &M) {
  return any_of(M, [](const Function &F) {
    const unsigned Id = getIntrinsicID(F);
    // A declaration can outlive its last call, so one without uses is ignored.
    return Id > Intrinsic::last_stock_intrinsic && !F.use_empty() &&
           getIntrinsicRecord(Id).Facts & (DependsOnLanes | DependsOnWaveSize);
  });
}

bool llvm::isImplicitGradientInstruction(const Instruction &I) {
  switch (KGPU::getIntrinsicID(I)) {
  case Intrinsic::kgpu_dsx:
  case Intrinsic::kgpu_dsxpp:
  case Intrinsic::kgpu_dsy:
  case Intrinsic::kgpu_dsypp:
  case Intrinsic::kgpu_texture_getlod:
    return true;
  case Intrinsic::kgpu_fsample: {
    const auto *Mode = dyn_cast<ConstantInt>(I.getOperand(KGPU::fsample::Mode));
    // Relies on the order of SampleMode: PlainSample, 0, and SampleBias, 1, leave the mip level to
    // derivatives, while the modes from SampleLevel, 2, specify it. A mode that isn't constant
    // yields false.
    return Mode && Mode->getZExtValue() <= KGPU::SampleBias;
  }
  default:
    return false;
  }
}

bool llvm::isElementaryFunction(unsigned Id) {
  switch (Id) {
  case Intrinsic::cos:
  case Intrinsic::exp2:
  case Intrinsic::log2:
  case Intrinsic::sin:
  case Intrinsic::sqrt:
  case Intrinsic::kgpu_rcp:
  case Intrinsic::kgpu_rsq:
    return true;
  default:
    return false;
  }
}

bool llvm::isInductionIncrement(const Instruction &I) {
  // The instruction must have an operand. In a loop with i = phi(0, n) and n = i + 1, n qualifies
  // because the phi is its operand 0 and receives n again; casts of pointers between them are
  // ignored. With the phi as operand 1, it wouldn't.
  const auto *Counter = dyn_cast<PHINode>(I.getOperand(0)->stripPointerCasts());
  return Counter && any_of(Counter->incoming_values(), [&](const Value *V) {
           return V->stripPointerCasts() == &I;
         });
}

const CallInst *llvm::getConstantRegisterRead(const Value &Address) {
  const auto *Cast = dyn_cast<IntToPtrInst>(&Address);
  // Looks through one cast from integer to pointer, or takes the address itself as the call.
  const auto *Read = dyn_cast<CallInst>(Cast ? Cast->getOperand(0) : &Address);
  return Read && getIntrinsicID(*Read) == Intrinsic::kgpu_global_iget_reg &&
                 Read->getType()->isIntegerTy(32) &&
                 isa<ConstantInt>(
                     Read->getArgOperand(global_iget_reg::Index)) &&
                 isConstantSymbol(*Read->getArgOperand(global_iget_reg::Symbol))
             ? Read
             : nullptr;
}

const ConstantInt &llvm::getConstantArg(const CallInst &I, unsigned N) {
  const Value *Arg = I.getArgOperand(N);
  if (const auto *C = dyn_cast<ConstantInt>(Arg))
    return *C;
  const Function &F = *I.getFunction();
  // The message counts arguments from 1, whereas N counts from 0.
  F.getContext().emitError("Function '" + F.getName() + "' calls '" +
                           I.getCalledFunction()->getName() +
                           "', whose argument " + Twine(N + 1) +
                           " must be a constant");
  // The context owns the constant, so the reference stays valid. The argument must have an integer
  // type even if its value isn't constant.
  return *ConstantInt::get(cast<IntegerType>(Arg->getType()), 0);
}
