//===- KernelParameters.cpp - Lower kernel parameters ---------------------===//

#include "FrontEnd/Kernels/KernelParameters.h"
#include "IR/AddressSpaces.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;

static bool isObject(const Type *T, StringRef Name) {
  const auto *Pointer = dyn_cast<PointerType>(T);
  const auto *Object =
      Pointer && !Pointer->isOpaque()
          ? dyn_cast<StructType>(Pointer->getNonOpaquePointerElementType())
          : nullptr;
  return Object && Object->hasName() && Object->getName().startswith(Name);
}

static Type *getPassedType(const Argument &A) {
  if (A.hasByValAttr())
    return A.getParamByValType()->getPointerTo(GLOBAL_ADDR_SPACE);
  if (isObject(A.getType(), "opencl.sampler_t"))
    return Type::getInt32Ty(A.getContext());
  if (isObject(A.getType(), "opencl.queue_t"))
    return Type::getInt16Ty(A.getContext());
  return A.getType();
}

/// Returns the value of \p Old, converted from \p New.
static Value *convertArgument(IRBuilder<> &B, const Argument &Old,
                              Argument &New) {
  if (Old.getType() == New.getType())
    return &New;
  if (!Old.hasByValAttr())
    return B.CreateIntToPtr(&New, Old.getType(), Old.getName());

  // A copy, since the kernel may write to it.
  const DataLayout &Layout = Old.getParent()->getParent()->getDataLayout();
  Type *Struct = Old.getParamByValType();
  const Align Alignment =
      Old.getParamAlign().getValueOr(Layout.getABITypeAlign(Struct));
  AllocaInst *Copy = B.CreateAlloca(Struct, nullptr, Old.getName());
  Copy->setAlignment(Alignment);
  B.CreateMemCpy(Copy, Alignment, &New, Alignment,
                 B.getInt32(Layout.getTypeAllocSize(Struct)));
  return Copy;
}

Function *KGPU::lowerKernelParameters(Function &Kernel) {
  SmallVector<Type *, 8> Types;
  for (const Argument &A : Kernel.args())
    Types.push_back(getPassedType(A));
  FunctionType *NewType =
      FunctionType::get(Kernel.getReturnType(), Types, false);
  if (NewType == Kernel.getFunctionType())
    return &Kernel;

  Function *New = Function::Create(NewType, Kernel.getLinkage());
  Kernel.getParent()->getFunctionList().insert(Kernel.getIterator(), New);
  New->copyAttributesFrom(&Kernel);
  New->takeName(&Kernel);
  for (Argument &A : New->args())
    if (!A.getType()->isPointerTy())
      New->removeParamAttrs(A.getArgNo(),
                            AttributeFuncs::typeIncompatible(A.getType()));

  // The new entry block converts the arguments, and ends with the code of the
  // old one, or a call of \p Kernel.
  const bool IsCalled = !Kernel.use_empty();
  BasicBlock *Entry = BasicBlock::Create(New->getContext(), "entry", New);
  IRBuilder<> B(Entry);
  SmallVector<Value *, 8> OldValues;
  for (Argument &Old : Kernel.args()) {
    Argument &Passed = *New->getArg(Old.getArgNo());
    Passed.setName(Old.getName());
    OldValues.push_back(convertArgument(B, Old, Passed));
  }
  if (IsCalled) {
    CallInst *Call = B.CreateCall(&Kernel, OldValues);
    Call->setCallingConv(Kernel.getCallingConv());
    Call->setAttributes(Kernel.getAttributes());
    B.CreateRetVoid();
    Kernel.setName(New->getName() + ".body");
    Kernel.setLinkage(GlobalValue::InternalLinkage);
    return New;
  }

  for (Argument &Old : Kernel.args())
    Old.replaceAllUsesWith(OldValues[Old.getArgNo()]);
  BasicBlock &First = Kernel.getEntryBlock();
  New->setSubprogram(Kernel.getSubprogram());
  Kernel.setSubprogram(nullptr);
  New->getBasicBlockList().splice(New->end(), Kernel.getBasicBlockList());
  First.replaceSuccessorsPhiUsesWith(Entry);
  Entry->getInstList().splice(Entry->end(), First.getInstList());
  First.replaceAllUsesWith(Entry);
  First.eraseFromParent();
  Kernel.eraseFromParent();
  return New;
}
