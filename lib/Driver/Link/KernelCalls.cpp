//===- KernelCalls.cpp - Convert arguments of mismatched calls ------------===//

#include "Driver/Link/KernelCalls.h"
#include "IR/AddressSpaces.h"
#include "IR/KernelQueries.h"
#include "IR/Rewrite/CalledKernels.h"
#include "Support/Recovery.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallSet.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/CallPromotionUtils.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;

//===----------------------------------------------------------------------===//
// Structures
//===----------------------------------------------------------------------===//

static Type *getGenericPointer(Type *Pointer) {
  return PointerType::getWithSamePointeeType(cast<PointerType>(Pointer),
                                             GENERIC_ADDR_SPACE);
}

namespace {
/// The addresses of a structure in global memory, and the conversion of these
/// to generic ones. They can't become private, since code may select between
/// them and addresses in global memory.
class GenericAddresses {
  SmallSetVector<Instruction *, 16> Addresses;

public:
  /// Collects \p Start and the addresses that are derived from it.
  explicit GenericAddresses(Instruction &Start);
  void convert();

private:
  static void fixTypes(Instruction &User);
};
} // namespace

GenericAddresses::GenericAddresses(Instruction &Start) {
  Addresses.insert(&Start);
  for (unsigned I = 0; I != Addresses.size(); ++I)
    for (User *U : Addresses[I]->users())
      if (isa<GetElementPtrInst, BitCastInst, PHINode, SelectInst, FreezeInst>(
              U))
        Addresses.insert(cast<Instruction>(U));
}

void GenericAddresses::convert() {
  SmallSetVector<Instruction *, 16> Users(Addresses.begin(), Addresses.end());
  for (Instruction *Address : Addresses) {
    Address->mutateType(getGenericPointer(Address->getType()));
    for (User *U : Address->users())
      Users.insert(cast<Instruction>(U));
  }
  for (Instruction *User : Users)
    fixTypes(*User);
}

/// Adapts the types of \p User to its generic operands.
void GenericAddresses::fixTypes(Instruction &User) {
  switch (User.getOpcode()) {
  case Instruction::GetElementPtr:
  case Instruction::BitCast:
  case Instruction::Freeze:
  case Instruction::PtrToInt:
    return;
  case Instruction::Load:
    // Arguments of a kernel are invariant, but the stack of the caller isn't.
    User.setMetadata(LLVMContext::MD_invariant_load, nullptr);
    return;
  case Instruction::PHI:
  case Instruction::Select:
  case Instruction::ICmp:
    for (Use &U : User.operands())
      if (U->getType()->isPointerTy()) {
        auto *Phi = dyn_cast<PHINode>(&User);
        BasicBlock *From = Phi ? Phi->getIncomingBlock(U) : nullptr;
        IRBuilder<> B(From ? From->getTerminator() : &User);
        Value *Generic = B.CreatePointerBitCastOrAddrSpaceCast(
            U, getGenericPointer(U->getType()));
        if (Phi) // Several edges of a switch may have the same predecessor.
          Phi->setIncomingValueForBlock(From, Generic);
        else
          U = Generic;
      }
    return;
  case Instruction::AddrSpaceCast:
    if (User.getType()->getPointerAddressSpace() == GENERIC_ADDR_SPACE) {
      User.replaceAllUsesWith(
          IRBuilder<>(&User).CreateBitCast(User.getOperand(0), User.getType()));
      User.eraseFromParent();
    }
    return;
  default:
    auto *Copy = dyn_cast<MemTransferInst>(&User);
    KCLC_ASSERT(Copy && "a kernel does more than read its structure");
    Copy->setCalledFunction(Intrinsic::getDeclaration(
        Copy->getModule(), Copy->getIntrinsicID(),
        {Copy->getRawDest()->getType(), Copy->getRawSource()->getType(),
         Copy->getLength()->getType()}));
  }
}

static bool hasStructParam(const Function &F) {
  return KGPU::isOpenclKernelFunction(F) &&
         any_of(F.args(), [](const Argument &A) { return A.hasByValAttr(); });
}

/// Clones \p Kernel as a function whose structures are in private memory.
static Function &cloneToFunction(Function &Kernel) {
  SmallVector<Type *, 8> Types;
  for (const Argument &A : Kernel.args())
    Types.push_back(A.hasByValAttr() ? A.getParamByValType()->getPointerTo()
                                     : A.getType());
  Function &Copy =
      *Function::Create(FunctionType::get(Kernel.getReturnType(), Types, false),
                        GlobalValue::InternalLinkage,
                        Kernel.getName() + ".called", Kernel.getParent());

  // The cloned code needs arguments of the kernel's types. Those of structures
  // are converted afterwards.
  BasicBlock *Entry = BasicBlock::Create(Copy.getContext(), "entry", &Copy);
  IRBuilder<> B(Entry);
  ValueToValueMapTy Values;
  SmallVector<Instruction *, 4> Structures;
  for (Argument &Old : Kernel.args()) {
    Value *New = Copy.getArg(Old.getArgNo());
    if (Old.hasByValAttr()) {
      New = B.CreateAddrSpaceCast(New, getGenericPointer(Old.getType()));
      New = B.CreateAddrSpaceCast(New, Old.getType());
      Structures.push_back(cast<Instruction>(New));
    }
    Values[&Old] = New;
  }
  SmallVector<ReturnInst *, 4> Returns;
  CloneFunctionInto(&Copy, &Kernel, Values,
                    CloneFunctionChangeType::GlobalChanges, Returns);
  Copy.setAttributes(Kernel.getAttributes());
  auto *Start = cast<BasicBlock>(Values[&Kernel.getEntryBlock()]);
  B.CreateBr(Start);
  MergeBlockIntoPredecessor(Start);
  for (Instruction *Structure : Structures)
    GenericAddresses(*Structure).convert();

  for (Instruction &I : make_early_inc_range(Copy.getEntryBlock()))
    if (KGPU::isKernelDescription(I))
      I.eraseFromParent();
  KGPU::convertToFunction(Copy);
  return Copy;
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

/// Converts samplers and queues to the integers that \p Kernel expects.
static void convertObjectArgs(CallBase &Call, const Function &Kernel) {
  for (const Argument &A : Kernel.args()) {
    if (A.getArgNo() >= Call.arg_size())
      return;
    Value *Given = Call.getArgOperand(A.getArgNo());
    const auto *Pointer = dyn_cast<PointerType>(Given->getType());
    const auto *Object =
        Pointer
            ? dyn_cast<StructType>(Pointer->getNonOpaquePointerElementType())
            : nullptr;
    if (A.getType()->isIntegerTy() && Object && Object->isOpaque())
      Call.setArgOperand(A.getArgNo(),
                         IRBuilder<>(&Call).CreatePtrToInt(Given, A.getType()));
  }
}

static bool isPointerTo(const Value &V, unsigned Space) {
  return V.getType()->isPointerTy() &&
         V.getType()->getPointerAddressSpace() == Space;
}

static bool pointsToPrivateMemory(const Value &Pointer) {
  SmallVector<const Value *, 4> Objects;
  getUnderlyingObjects(&Pointer, Objects, /*LI=*/nullptr, /*MaxLookup=*/0);
  return all_of(Objects, [](const Value *Object) {
    return isPointerTo(*Object, PRIVATE_ADDR_SPACE) ||
           isa<ConstantPointerNull>(Object);
  });
}

/// Converts private pointers to generic ones. The reverse conversion requires
/// that the pointer is known to point to private memory.
static void convertPointerArgs(CallBase &Call, const Function &F) {
  for (const Argument &A : F.args()) {
    if (A.getArgNo() >= Call.arg_size())
      return;
    Value *Given = Call.getArgOperand(A.getArgNo());
    if ((isPointerTo(*Given, PRIVATE_ADDR_SPACE) &&
         isPointerTo(A, GENERIC_ADDR_SPACE)) ||
        (isPointerTo(*Given, GENERIC_ADDR_SPACE) &&
         isPointerTo(A, PRIVATE_ADDR_SPACE) && pointsToPrivateMemory(*Given)))
      Call.setArgOperand(
          A.getArgNo(), IRBuilder<>(&Call).CreateAddrSpaceCast(
                            Given, PointerType::getWithSamePointeeType(
                                       cast<PointerType>(Given->getType()),
                                       A.getType()->getPointerAddressSpace())));
  }
}

/// Converts the private pointer that \p F returns to the generic pointer that
/// \p Call expects.
static void convertReturnedPointer(CallBase &Call, const Function &F) {
  auto *Generic = dyn_cast<PointerType>(Call.getType());
  const auto *Given = dyn_cast<PointerType>(F.getReturnType());
  if (!isa<CallInst>(Call) || !Generic || !Given ||
      Generic->getAddressSpace() != GENERIC_ADDR_SPACE ||
      Given->getAddressSpace() != PRIVATE_ADDR_SPACE)
    return;
  const FunctionType &Old = *Call.getFunctionType();
  Call.mutateFunctionType(FunctionType::get(
      PointerType::getWithSamePointeeType(Generic, PRIVATE_ADDR_SPACE),
      Old.params(), Old.isVarArg()));
  Value *Result =
      IRBuilder<>(Call.getNextNode()).CreateAddrSpaceCast(&Call, Generic);
  for (Use &U : make_early_inc_range(Call.uses()))
    if (U.getUser() != Result)
      U.set(Result);
}

using TypePairs = SmallSet<std::pair<Type *, Type *>, 8>;

/// Whether corresponding pointers in both types have the same address space.
/// Pointers in structures can't be converted.
static bool haveSameAddressSpaces(Type *CallTy, Type *CalleeTy,
                                  TypePairs &Seen) {
  if (CallTy == CalleeTy || CallTy->getTypeID() != CalleeTy->getTypeID() ||
      !Seen.insert({CallTy, CalleeTy}).second)
    return true;
  if (CallTy->isPointerTy() &&
      CallTy->getPointerAddressSpace() != CalleeTy->getPointerAddressSpace())
    return false;
  return all_of(zip(CallTy->subtypes(), CalleeTy->subtypes()),
                [&](const auto &Parts) {
                  return haveSameAddressSpaces(std::get<0>(Parts),
                                               std::get<1>(Parts), Seen);
                });
}

/// Whether the structures that \p Call passes and returns have the same size
/// and the same kinds of pointers as those of \p F.
static bool hasMatchingStructs(const CallBase &Call, const Function &F) {
  const DataLayout &Layout = F.getParent()->getDataLayout();
  const auto GetSize = [&](Type *Structure) {
    return Structure ? Layout.getTypeAllocSize(Structure).getFixedSize() : 0;
  };
  TypePairs Returned;
  return haveSameAddressSpaces(Call.getType(), F.getReturnType(), Returned) &&
         all_of(F.args(), [&](const Argument &A) {
           TypePairs Seen;
           return GetSize(Call.getParamByValType(A.getArgNo())) ==
                      GetSize(A.getParamByValType()) &&
                  haveSameAddressSpaces(
                      Call.getArgOperand(A.getArgNo())->getType(), A.getType(),
                      Seen);
         });
}

bool KGPU::fixMismatchedCalls(Function &F) {
  Function *Callee = hasStructParam(F) ? nullptr : &F;
  for (User *Cast : make_early_inc_range(F.users())) {
    if (!isa<ConstantExpr>(Cast))
      continue;
    for (User *U : make_early_inc_range(Cast->users())) {
      auto *Call = dyn_cast<CallBase>(U);
      if (!Call || Call->getCalledOperand() != Cast)
        continue;
      if (!Callee)
        Callee = &cloneToFunction(F);
      if (isOpenclKernelFunction(F))
        convertObjectArgs(*Call, F);
      convertPointerArgs(*Call, *Callee);
      convertReturnedPointer(*Call, *Callee);
      if (!isLegalToPromote(*Call, Callee) ||
          !hasMatchingStructs(*Call, *Callee))
        return false;
      promoteCall(*Call, Callee);
      if (Callee != &F)
        Call->setCallingConv(Callee->getCallingConv());
    }
  }
  return true;
}
