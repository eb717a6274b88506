//===- GenericMemory.cpp - Expand generic loads and atomic operations -----===//
//
// For chips that need the workaround ExpandGenericMemory. Each load,
// `atomicrmw` and memcpy that reads from a generic address compares it with the
// bounds of local and private memory, and branches to an access of one address
// space. The components of a vector share these branches. Stores and `cmpxchg`
// remain generic.
//
//   %v = load i32, i32 addrspace(4)* %p
//
// becomes
//
//     br %is.local, label %l, label %not.l
//   l:
//     %a = load i32, i32 addrspace(3)* %p.l
//     br label %end
//   not.l:
//     br %is.private, label %p, label %g
//     ...
//   end:
//     %v = phi [ %a, %l ], [ %b, %p ], [ %c, %g ]
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Prepare/PreparePasses.h"
#include "CodeGen/Target/Registers/StartValues.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/InitializePasses.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Scalar/LowerAtomic.h"

using namespace llvm;

namespace {

/// The generic addresses of one address space.
struct AddressRange {
  Value *Base, *End;
};

class KGPUGenMemExpansion : public FunctionPass {
public:
  static char ID;
  KGPUGenMemExpansion() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;

private:
  Value *getCLAddrSpaceConsts(KGPU::StartValue Bound, Instruction *Before);
  Value *isInside(const AddressRange &Range, IRBuilder<> &B);
  Instruction *cloneFor(Instruction &Access, AddressSpace Space,
                        const AddressRange *Range, BasicBlock *Block);
  void expand(ArrayRef<Instruction *> Accesses);

  Type *AddressType = nullptr;
  Value *Address = nullptr;
  AddressRange Local = {}, Private = {};
};

} // namespace

char KGPUGenMemExpansion::ID;
INITIALIZE_PASS(KGPUGenMemExpansion, "kgpu-generic-memory",
                "Generic Memory Code Expansion for KGPU", false, false)

FunctionPass *KGPU::createKGPUGenMemExpansionPass() {
  return new KGPUGenMemExpansion;
}

/// Reads a bound from the constant registers to which the runtime writes it.
Value *KGPUGenMemExpansion::getCLAddrSpaceConsts(KGPU::StartValue Bound,
                                                 Instruction *Before) {
  Module &M = *Before->getModule();
  const StringRef Name = KGPU::getInfo(Bound).Global;
  GlobalVariable *G = M.getGlobalVariable(Name);
  if (!G)
    G = new GlobalVariable(M, AddressType, /*isConstant=*/true,
                           GlobalValue::ExternalLinkage, nullptr, Name);
  IRBuilder<> B(Before);
  Function *Read = KGPU::getDeclaration(&M, Intrinsic::kgpu_global_iget_reg,
                                        {AddressType, G->getType()});
  return B.CreateCall(Read, {G, B.getInt32(0), B.getInt32(1)});
}

Value *KGPUGenMemExpansion::isInside(const AddressRange &Range,
                                     IRBuilder<> &B) {
  Value *IsBelowEnd = B.CreateICmpULE(Address, Range.End);
  return B.CreateAnd(IsBelowEnd, B.CreateICmpUGE(Address, Range.Base));
}

static bool isLoadComponent(const Instruction &I) {
  const unsigned Id = KGPU::getIntrinsicID(I);
  return Id == Intrinsic::kgpu_fload_component ||
         Id == Intrinsic::kgpu_iload_component;
}

/// Returns the address that \p I reads from if it is generic, otherwise null.
static Use *getGenericSource(Instruction &I) {
  const bool IsCopy = isa<MemCpyInst>(I);
  if (!IsCopy && !isa<LoadInst, AtomicRMWInst>(I) && !isLoadComponent(I))
    return nullptr;
  Use &Source = I.getOperandUse(IsCopy ? 1 : 0);
  return Source->getType()->getPointerAddressSpace() == GENERIC_ADDR_SPACE
             ? &Source
             : nullptr;
}

/// Clones \p Access to the end of \p Block, with a pointer to \p Space. For
/// global memory, whose addresses are the generic ones, \p Range is null.
Instruction *KGPUGenMemExpansion::cloneFor(Instruction &Access,
                                           AddressSpace Space,
                                           const AddressRange *Range,
                                           BasicBlock *Block) {
  IRBuilder<> B(Block->getTerminator());
  Value *SpaceAddress = Range ? B.CreateSub(Address, Range->Base) : Address;
  const Use &Source = *getGenericSource(Access);
  Type *Pointer = PointerType::getWithSamePointeeType(
      cast<PointerType>(Source->getType()), Space);
  Instruction *Clone = Access.clone();
  Clone->setOperand(Source.getOperandNo(),
                    B.CreateIntToPtr(SpaceAddress, Pointer));
  if (auto *Call = dyn_cast<CallInst>(Clone)) {
    SmallVector<Type *, 3> Types = {Access.getType(), Pointer};
    if (auto *Copy = dyn_cast<MemCpyInst>(&Access))
      Types = {Copy->getRawDest()->getType(), Pointer,
               Copy->getLength()->getType()};
    Call->setCalledFunction(KGPU::getDeclaration(
        Access.getModule(), KGPU::getIntrinsicID(Access), Types));
  }
  return B.Insert(Clone);
}

/// Expands \p Accesses, which are adjacent and have the same address.
void KGPUGenMemExpansion::expand(ArrayRef<Instruction *> Accesses) {
  Instruction &First = *Accesses.front();
  IRBuilder<> B(&First);
  Address = B.CreatePtrToInt(*getGenericSource(First), AddressType);
  Value *IsLocal = isInside(Local, B), *IsPrivate = isInside(Private, B);

  BasicBlock *Block = First.getParent();
  const auto Split = [&](StringRef Name) {
    return First.getParent()->splitBasicBlock(First.getIterator(), Name);
  };
  BasicBlock *LocalBlock = Split("l_block"), *NotLocal = Split("not_l_block"),
             *PrivateBlock = Split("p_block"), *GlobalBlock = Split("g_block"),
             *Rest = Split("cont_block");
  const auto Branch = [](BasicBlock *From, BranchInst *To) {
    From->getTerminator()->eraseFromParent();
    From->getInstList().push_back(To);
  };
  Branch(Block, BranchInst::Create(LocalBlock, NotLocal, IsLocal));
  Branch(LocalBlock, BranchInst::Create(Rest));
  Branch(NotLocal, BranchInst::Create(PrivateBlock, GlobalBlock, IsPrivate));
  Branch(PrivateBlock, BranchInst::Create(Rest));

  for (Instruction *Access : Accesses) {
    Instruction *InLocal =
        cloneFor(*Access, LOCAL_ADDR_SPACE, &Local, LocalBlock);
    Instruction *InPrivate =
        cloneFor(*Access, PRIVATE_ADDR_SPACE, &Private, PrivateBlock);
    Instruction *InGlobal =
        cloneFor(*Access, GLOBAL_ADDR_SPACE, /*Range=*/nullptr, GlobalBlock);
    if (!Access->getType()->isVoidTy()) {
      PHINode *Result =
          PHINode::Create(Access->getType(), 3, "", Rest->getFirstNonPHI());
      Result->addIncoming(InLocal, LocalBlock);
      Result->addIncoming(InPrivate, PrivateBlock);
      Result->addIncoming(InGlobal, GlobalBlock);
      Access->replaceAllUsesWith(Result);
    }
    Access->eraseFromParent();
    // Atomic instructions don't support private memory, which no other
    // work-item accesses.
    if (auto *Update = dyn_cast<AtomicRMWInst>(InPrivate))
      lowerAtomicRMWInst(Update);
  }
}

bool KGPUGenMemExpansion::runOnFunction(Function &F) {
  // The components of a vector are loaded together.
  SmallVector<SmallVector<Instruction *, 4>, 16> Groups;
  for (Instruction &I : instructions(F)) {
    if (!getGenericSource(I))
      continue;
    const Instruction *Previous = I.getPrevNonDebugInstruction();
    if (!isLoadComponent(I) || !Previous || !isLoadComponent(*Previous) ||
        Previous->getOperand(0) != I.getOperand(0))
      Groups.emplace_back();
    Groups.back().push_back(&I);
  }
  if (Groups.empty())
    return false;

  AddressType = F.getParent()->getDataLayout().getIntPtrType(
      F.getContext(), GENERIC_ADDR_SPACE);
  Instruction *Start = &F.getEntryBlock().front();
  Local.Base = getCLAddrSpaceConsts(KGPU::StartValue::LocalMemoryBase, Start);
  Local.End = getCLAddrSpaceConsts(KGPU::StartValue::LocalMemoryEnd, Start);
  Private.Base =
      getCLAddrSpaceConsts(KGPU::StartValue::PrivateMemoryBase, Start);
  Private.End = getCLAddrSpaceConsts(KGPU::StartValue::PrivateMemoryEnd, Start);
  for (ArrayRef<Instruction *> Group : Groups)
    expand(Group);
  return true;
}
