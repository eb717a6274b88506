//===- SunkReads.cpp - Reads for one of two paths (sinking) ---------------===//
//
// The stock passes move what is used once to the path that needs it. A read
// that one path uses several times saves more.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace {
class SunkReads : public FunctionPass {
public:
  static char ID;
  SunkReads() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};
} // namespace

char SunkReads::ID;
INITIALIZE_PASS(SunkReads, "sunk-reads", "Reads for one of two paths", false,
                false)

FunctionPass *llvm::createSunkReadsPass() { return new SunkReads; }

static bool isRead(const Instruction &I) {
  switch (KGPU::getIntrinsicID(I)) {
  case Intrinsic::kgpu_fldga:
  case Intrinsic::kgpu_fldlw:
  case Intrinsic::kgpu_ildga:
  case Intrinsic::kgpu_isample:
  case Intrinsic::kgpu_ldc:
  case Intrinsic::kgpu_ldlw:
  case Intrinsic::kgpu_load_uav:
  case Intrinsic::kgpu_uldga:
    return true;
  default:
    return false;
  }
}

/// The path behind the block of \p I that has all its users, or null.
static BasicBlock *getOnlyPath(const Instruction &I) {
  BasicBlock *Path = nullptr;
  for (const User *U : I.users()) {
    auto *User = cast<Instruction>(U);
    if (isa<PHINode>(User) || (Path && Path != User->getParent()))
      return nullptr;
    Path = const_cast<BasicBlock *>(User->getParent());
  }
  return Path && Path->getUniquePredecessor() == I.getParent() &&
                 I.getParent()->getUniqueSuccessor() != Path
             ? Path
             : nullptr;
}

bool SunkReads::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  bool Changed = false;
  // What the first block reads is asked for as early as can be.
  for (BasicBlock &Block : drop_begin(F)) {
    bool IsWritten = false;
    for (Instruction &I : make_early_inc_range(reverse(Block))) {
      IsWritten |= I.mayWriteToMemory();
      if (!isRead(I) || (IsWritten && I.mayReadFromMemory()))
        continue;
      if (BasicBlock *Path = getOnlyPath(I)) {
        I.moveBefore(&*Path->getFirstInsertionPt());
        Changed = true;
      }
    }
  }
  return Changed;
}
