//===- KernelCalls.cpp - Calls of kernels that other sources define -------===//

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
/// Addresses in global memory that become generic: code may choose between
/// those in a structure and others.
class GenericAddresses {
  SmallSetVector<Instruction *, 16> Addresses;

public:
  /// With all that is made of it.
  explicit GenericAddresses(Instruction &Start);
  void convert();

private:
  static void fit(Instruction &User);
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
    fit(*User);
}

/// Gives \p User the types that go with its generic operands.
void GenericAddresses::fit(Instruction &User) {
  switch (User.getOpcode()) {
  case Instruction::GetElementPtr:
  case Instruction::BitCast:
  case Instruction::Freeze:
  case Instruction::PtrToInt:
    return;
  case Instruction::Load:
    // What the runtime passes never changes, but a function's stack does.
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
        if (Phi) // There may be several entries for a switch.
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

static bool takesStructures(const Function &F) {
  return KGPU::isOpenclKernelFunction(F) &&
         any_of(F.args(), [](const Argument &A) { return A.hasByValAttr(); });
}

/// A function that does what \p Kernel does, but finds structures in private
/// memory.
static Function &copyToFunction(Function &Kernel) {
  SmallVector<Type *, 8> Types;
  for (const Argument &A : Kernel.args())
    Types.push_back(A.hasByValAttr() ? A.getParamByValType()->getPointerTo()
                                     : A.getType());
  Function &Copy =
      *Function::Create(FunctionType::get(Kernel.getReturnType(), Types, false),
                        GlobalValue::InternalLinkage,
                        Kernel.getName() + ".called", Kernel.getParent());

  // The copied code sees its old types first.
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
    if (KGPU::isKernelNote(I))
      I.eraseFromParent();
  KGPU::makeOrdinary(Copy);
  return Copy;
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

/// Samplers and queues.
static void passNumbers(CallBase &Call, const Function &Kernel) {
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

static bool isIn(const Value &V, unsigned Space) {
  return V.getType()->isPointerTy() &&
         V.getType()->getPointerAddressSpace() == Space;
}

static bool leadsToPrivateMemory(const Value &Pointer) {
  SmallVector<const Value *, 4> Objects;
  getUnderlyingObjects(&Pointer, Objects, /*LI=*/nullptr, /*MaxLookup=*/0);
  return all_of(Objects, [](const Value *Object) {
    return isIn(*Object, PRIVATE_ADDR_SPACE) ||
           isa<ConstantPointerNull>(Object);
  });
}

/// From OpenCL C 2.0 on, a pointer that names no address space leads anywhere
/// but to constants. Older sources mean private memory by it: they can pass any
/// of theirs to newer ones, and get those that are sure to lead there.
static void passPointers(CallBase &Call, const Function &F) {
  for (const Argument &A : F.args()) {
    if (A.getArgNo() >= Call.arg_size())
      return;
    Value *Given = Call.getArgOperand(A.getArgNo());
    if ((isIn(*Given, PRIVATE_ADDR_SPACE) && isIn(A, GENERIC_ADDR_SPACE)) ||
        (isIn(*Given, GENERIC_ADDR_SPACE) && isIn(A, PRIVATE_ADDR_SPACE) &&
         leadsToPrivateMemory(*Given)))
      Call.setArgOperand(
          A.getArgNo(), IRBuilder<>(&Call).CreateAddrSpaceCast(
                            Given, PointerType::getWithSamePointeeType(
                                       cast<PointerType>(Given->getType()),
                                       A.getType()->getPointerAddressSpace())));
  }
}

/// Makes the private pointer that an older source returns a generic one.
static void returnPointer(CallBase &Call, const Function &F) {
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

/// Whether no pointer in \p Given leads to another kind of memory than its
/// counterpart in \p Wanted: nobody converts those in structures.
static bool havePointersAlike(Type *Given, Type *Wanted, TypePairs &Seen) {
  if (Given == Wanted || Given->getTypeID() != Wanted->getTypeID() ||
      !Seen.insert({Given, Wanted}).second)
    return true;
  if (Given->isPointerTy() &&
      Given->getPointerAddressSpace() != Wanted->getPointerAddressSpace())
    return false;
  return all_of(
      zip(Given->subtypes(), Wanted->subtypes()), [&](const auto &Parts) {
        return havePointersAlike(std::get<0>(Parts), std::get<1>(Parts), Seen);
      });
}

/// Whether \p Call gives \p F structures as it reads them, and gets such.
static bool givesStructures(const CallBase &Call, const Function &F) {
  const DataLayout &Layout = F.getParent()->getDataLayout();
  const auto GetSize = [&](Type *Structure) {
    return Structure ? Layout.getTypeAllocSize(Structure).getFixedSize() : 0;
  };
  TypePairs Returned;
  return havePointersAlike(Call.getType(), F.getReturnType(), Returned) &&
         all_of(F.args(), [&](const Argument &A) {
           TypePairs Seen;
           return GetSize(Call.getParamByValType(A.getArgNo())) ==
                      GetSize(A.getParamByValType()) &&
                  havePointersAlike(Call.getArgOperand(A.getArgNo())->getType(),
                                    A.getType(), Seen);
         });
}

bool KGPU::fitCalls(Function &F) {
  Function *Called = takesStructures(F) ? nullptr : &F;
  for (User *Cast : make_early_inc_range(F.users())) {
    if (!isa<ConstantExpr>(Cast))
      continue;
    for (User *U : make_early_inc_range(Cast->users())) {
      auto *Call = dyn_cast<CallBase>(U);
      if (!Call || Call->getCalledOperand() != Cast)
        continue;
      if (!Called)
        Called = &copyToFunction(F);
      if (isOpenclKernelFunction(F))
        passNumbers(*Call, F);
      passPointers(*Call, *Called);
      returnPointer(*Call, *Called);
      if (!isLegalToPromote(*Call, Called) || !givesStructures(*Call, *Called))
        return false;
      promoteCall(*Call, Called);
      if (Called != &F)
        Call->setCallingConv(Called->getCallingConv());
    }
  }
  return true;
}
