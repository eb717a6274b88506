//===- SunkReads.cpp - Sink loads with several uses -----------------------===//
//
// Sinks intrinsics for loads and unfiltered texel reads into a successor of
// their block that contains all their uses, so that they are only executed if
// the branch is taken. InstCombine only sinks instructions with a single user.
//
// Reads don't move across writes to memory, except for reads of textures and
// constant buffers, which the shader can't write. Reads in the entry block
// remain there, since an early start hides their latency.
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
INITIALIZE_PASS(SunkReads, "sunk-reads", "Sink loads with several uses", false,
                false)

FunctionPass *llvm::createSunkReadsPass() { return new SunkReads; }

static bool isLoad(const Instruction &I) {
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

/// The successor that contains all users of \p I and has no other predecessor,
/// if the branch is conditional. Returns null if there is none.
static BasicBlock *getOnlySuccessor(const Instruction &I) {
  BasicBlock *Succ = nullptr;
  for (const User *U : I.users()) {
    auto *User = cast<Instruction>(U);
    if (isa<PHINode>(User) || (Succ && Succ != User->getParent()))
      return nullptr;
    Succ = const_cast<BasicBlock *>(User->getParent());
  }
  return Succ && Succ->getUniquePredecessor() == I.getParent() &&
                 I.getParent()->getUniqueSuccessor() != Succ
             ? Succ
             : nullptr;
}

bool SunkReads::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  bool Changed = false;
  // Loads in the entry block stay, since an early start hides their latency.
  for (BasicBlock &Block : drop_begin(F)) {
    bool IsWritten = false;
    for (Instruction &I : make_early_inc_range(reverse(Block))) {
      IsWritten |= I.mayWriteToMemory();
      if (!isLoad(I) || (IsWritten && I.mayReadFromMemory()))
        continue;
      if (BasicBlock *Succ = getOnlySuccessor(I)) {
        I.moveBefore(&*Succ->getFirstInsertionPt());
        Changed = true;
      }
    }
  }
  return Changed;
}
