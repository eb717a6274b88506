//===- InstructionQueries.cpp - What passes may do with a call ------------===//

#include "IR/InstructionQueries.h"
#include "IR/AddressSpaces.h"
#include "IR/IntrinsicCatalogue.h"
#include "IR/KGPUIntrinsics.h"
#include "IR/Metadata/GraphicsMetadata.h"
#include "IR/Metadata/Marks.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;

// Intrinsics of LLVM itself have IDs up to last_stock_intrinsic. They give false before the
// catalogue is asked for a record.
static bool callsIntrinsicWith(const Instruction &I, IntrinsicFact Fact) {
  unsigned Id = getIntrinsicID(I);
  return Id > Intrinsic::last_stock_intrinsic &&
         getIntrinsicRecord(Id).Facts & Fact;
}

bool llvm::KGPUIntrinsicCanBeDeleted(const Instruction &I) {
  return callsIntrinsicWith(I, Deletable);
}

// Consults the catalogue only; hasGlobalWrite() tests for LLVM's atomicrmw and cmpxchg by class.
bool llvm::isAtomicInstruction(const Instruction &I) {
  return callsIntrinsicWith(I, Atomic);
}

bool llvm::isSubgroupInstructionThatDependsOnWhoAreActive(
    const Instruction &I) {
  return callsIntrinsicWith(I, DependsOnLanes);
}

bool llvm::isImplicitGradientInstruction(const Instruction &I) {
  if (!callsIntrinsicWith(I, TakesGradient))
    return false;
  // For other intrinsics the fact alone suffices, while this one has a mode operand.
  if (getIntrinsicID(I) != Intrinsic::kgpu_fsample)
    return true;
  // Other modes name the level of detail or the gradients.
  auto *Mode = dyn_cast<ConstantInt>(I.getOperand(4));
  // Only the constants 0 and 1 qualify. A mode that isn't constant gives false.
  return Mode && Mode->getValue().ule(1);
}

bool llvm::hasGlobalWrite(const Instruction &I) {
  // These count as global writes whatever their address space, unlike the plain stores below.
  if (isa<AtomicRMWInst>(I) || isa<AtomicCmpXchgInst>(I))
    return true;
  if (auto *Store = dyn_cast<StoreInst>(&I))
    return Store->getPointerAddressSpace() == GLOBAL_ADDR_SPACE ||
           isInBuffer(*I.getModule(), *Store->getPointerOperand());
  unsigned Id = getIntrinsicID(I);
  return isAtomicInstruction(I) || Id == Intrinsic::kgpu_image_store ||
         Id == Intrinsic::kgpu_store_uav;
}

// Compares operands by identity: Offset must be the very value in the position that can hold an
// immediate.
bool llvm::canUseImmediateOffset(const Instruction &User, const Value &Offset) {
  switch (User.getOpcode()) {
  case Instruction::ExtractElement:
  case Instruction::InsertElement:
    // The index is the last operand of both instructions, though they differ in the number of
    // operands.
    return User.getOperand(User.getNumOperands() - 1) == &Offset;
  case Instruction::IntToPtr:
    return true;
  default:
    break;
  }
  switch (getIntrinsicID(User)) {
  case Intrinsic::kgpu_isample:
    return User.getOperand(5) == &Offset;
  case Intrinsic::kgpu_load_uav:
    return User.getOperand(3) == &Offset;
  // Here the position isn't enough: the load must also carry the mark of a promoted load.
  case Intrinsic::kgpu_ldc:
    return User.getOperand(3) == &Offset &&
           User.hasMetadata(KGPU::Mark::PromotedLoad);
  default:
    return false;
  }
}

// Always returns a constant, so callers need no error path of their own. The argument must have an
// integer type, and the call must be direct, since the message names the callee.
const ConstantInt &llvm::getConstantArg(const CallInst &I, unsigned N) {
  const Value *Arg = I.getArgOperand(N);
  if (const auto *C = dyn_cast<ConstantInt>(Arg))
    return *C;
  const Function &F = *I.getFunction();
  // Arguments are numbered from 1 in the message: N = 0 is reported as argument 1.
  F.getContext().emitError("Function '" + F.getName() + "' calls '" +
                           I.getCalledFunction()->getName() +
                           "', whose argument " + Twine(N + 1) +
                           " must be a constant");
  // After the error, zero stands in for the value so that compilation can go on. Constants belong
  // to the context, so the reference stays valid after the return.
  return *ConstantInt::get(cast<IntegerType>(Arg->getType()), 0);
}

bool llvm::isLoadFromConstBuf(const Instruction &I) {
  auto *Load = dyn_cast<LoadInst>(&I);
  // Only pointers that are constant expressions qualify; an address computed by instructions gives
  // false even if it points into a constant buffer.
  return Load && isa<ConstantExpr>(Load->getPointerOperand()) &&
         isInConstantBuffer(*I.getModule(), *Load->getPointerOperand());
}
