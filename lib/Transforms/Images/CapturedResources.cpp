//===- CapturedResources.cpp - Forward captured images to their accesses --===//
//
// A block finds the variables that it has captured in a structure. Accesses
// need an argument of the kernel as their image, sampler or pipe, so this pass
// forwards the argument from the store to the loads:
//
//   store %image, %block.i                store %image, %block.i
//   %i = load %block.i              =>
//   call @read(%i)                        call @read(%image)
//
// SROA does the same if it can replace the whole structure. It can't if the
// block has also captured an array that it reads at a variable index.
//
//===----------------------------------------------------------------------===//

#include "IR/KernelQueries.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Images/ImagePasses.h"
#include "Transforms/Images/ResourceSlots.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {

class CapturedResources : public FunctionPass {
public:
  static char ID;
  CapturedResources() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
  }
};

/// All accesses to the structure of a block.
class CapturedVariables {
public:
  explicit CapturedVariables(const Module &M) : Layout(M.getDataLayout()) {}

  /// Collects the accesses through \p Pointer, which points to byte \p Offset
  /// of the structure, or to an unknown one. Returns false if the address
  /// escapes, or if an unknown part of the structure is written.
  bool collect(Value &Pointer, Optional<int64_t> Offset);
  /// Replaces loads of resources. Returns true if there were any.
  bool forward();

private:
  struct Access {
    Instruction *I;
    int64_t Offset;
    uint64_t Size;
  };

  bool collectUser(Instruction &User, const Use &Pointer,
                   Optional<int64_t> Offset);
  Value *findStored(const Access &Load) const;

  const DataLayout &Layout;
  SmallVector<Access, 8> Loads;
  SmallVector<Access, 8> Writes;
};

} // namespace

char CapturedResources::ID;
INITIALIZE_PASS(CapturedResources, "kgpu-captured-resources",
                "Forward captured images to their accesses", false, false)

FunctionPass *llvm::createCapturedResourcesPass() {
  return new CapturedResources;
}

//===----------------------------------------------------------------------===//
// Accesses
//===----------------------------------------------------------------------===//

bool CapturedVariables::collect(Value &Pointer, Optional<int64_t> Offset) {
  return all_of(Pointer.uses(), [&](const Use &U) {
    return collectUser(*cast<Instruction>(U.getUser()), U, Offset);
  });
}

bool CapturedVariables::collectUser(Instruction &User, const Use &Pointer,
                                    Optional<int64_t> Offset) {
  const auto AddWrite = [&](uint64_t Size) {
    if (Offset)
      Writes.push_back({&User, *Offset, Size});
    return Offset.hasValue();
  };
  if (isa<BitCastInst, AddrSpaceCastInst>(User))
    return collect(User, Offset);
  if (auto *Address = dyn_cast<GetElementPtrInst>(&User)) {
    APInt Distance(Layout.getIndexTypeSizeInBits(Address->getType()), 0);
    if (Offset && Address->accumulateConstantOffset(Layout, Distance))
      return collect(User, *Offset + Distance.getSExtValue());
    return collect(User, None);
  }
  if (auto *Load = dyn_cast<LoadInst>(&User)) {
    if (Offset && Load->isSimple())
      Loads.push_back(
          {Load, *Offset, Layout.getTypeStoreSize(Load->getType())});
    return true;
  }
  if (auto *Store = dyn_cast<StoreInst>(&User))
    return Pointer.getOperandNo() == StoreInst::getPointerOperandIndex() &&
           AddWrite(
               Layout.getTypeStoreSize(Store->getValueOperand()->getType()));
  if (auto *Memory = dyn_cast<MemIntrinsic>(&User)) {
    const auto *Length = dyn_cast<ConstantInt>(Memory->getLength());
    return &Pointer != &Memory->getRawDestUse() ||
           (Length && AddWrite(Length->getZExtValue()));
  }
  return User.isLifetimeStartOrEnd();
}

//===----------------------------------------------------------------------===//
// Forwarding
//===----------------------------------------------------------------------===//

/// Returns the image, sampler or pipe that \p Store stores, or null if it may
/// store anything else.
static Value *getResource(const StoreInst &Store) {
  const Value *Stored = Store.getValueOperand();
  const Value *Resource = KGPU::findResource(Stored);
  if (const auto *A = dyn_cast<Argument>(Resource))
    return KGPU::isResource(*A) ? const_cast<Value *>(Resource) : nullptr;
  // Samplers can be constants, but so can other captured variables, whose value
  // the casts may change.
  return isa<Constant>(Stored) &&
                 isa<ConstantInt, ConstantPointerNull>(Resource)
             ? const_cast<Value *>(Stored)
             : nullptr;
}

/// Returns the resource that all writes to the memory of \p Load store, or null
/// if there is none.
Value *CapturedVariables::findStored(const Access &Load) const {
  Value *Stored = nullptr;
  for (const Access &W : Writes) {
    if (W.Offset + int64_t(W.Size) <= Load.Offset ||
        Load.Offset + int64_t(Load.Size) <= W.Offset)
      continue;
    const auto *Store = dyn_cast<StoreInst>(W.I);
    if (!Store || W.Offset != Load.Offset || W.Size != Load.Size)
      return nullptr;
    Value *Resource = getResource(*Store);
    if (!Resource || (Stored && Resource != Stored))
      return nullptr;
    Stored = Resource;
  }
  return Stored;
}

static Value *castResource(IRBuilder<> &B, Value *Resource, Type *Ty) {
  return Resource->getType()->isIntegerTy() && Ty->isIntegerTy()
             ? B.CreateZExtOrTrunc(Resource, Ty)
             : B.CreateBitOrPointerCast(Resource, Ty);
}

bool CapturedVariables::forward() {
  bool Changed = false;
  for (const Access &L : Loads) {
    Value *Resource = L.I->getType()->isIntOrPtrTy() ? findStored(L) : nullptr;
    if (!Resource)
      continue;
    IRBuilder<> B(L.I);
    L.I->replaceAllUsesWith(castResource(B, Resource, L.I->getType()));
    L.I->eraseFromParent();
    Changed = true;
  }
  return Changed;
}

/// Collects the variables to which \p Resource is stored, directly or after a
/// cast.
static void findVariables(const Value &Resource,
                          SmallSetVector<AllocaInst *, 4> &Variables) {
  for (const User *U : Resource.users()) {
    if (isa<CastInst>(U))
      findVariables(*U, Variables);
    else if (auto *Store = dyn_cast<StoreInst>(U))
      if (auto *Variable = dyn_cast<AllocaInst>(
              getUnderlyingObject(Store->getPointerOperand())))
        Variables.insert(const_cast<AllocaInst *>(Variable));
  }
}

static bool forwardArguments(Function &F) {
  SmallSetVector<AllocaInst *, 4> Variables;
  for (const Argument &A : F.args())
    if (KGPU::isResource(A))
      findVariables(A, Variables);
  bool Changed = false;
  for (AllocaInst *Variable : Variables) {
    CapturedVariables Captured(*F.getParent());
    if (Captured.collect(*Variable, 0))
      Changed |= Captured.forward();
  }
  return Changed;
}

bool CapturedResources::runOnFunction(Function &F) {
  bool Changed = false;
  // A block in another one captures resources that the outer block has loaded.
  while (forwardArguments(F))
    Changed = true;
  return Changed;
}
