//===- RetypedCalls.cpp - Change overload types of intrinsic calls --------===//

#include "IR/Rewrite/RetypedCalls.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;

CallInst *KGPU::callWithTypes(CallInst &Old, Type *Result,
                              ArrayRef<Value *> Arguments) {
  SmallVector<Type *, 8> Types;
  for (const Value *Argument : Arguments)
    Types.push_back(Argument->getType());
  Function *Declaration =
      findDeclaration(Old.getModule(), getIntrinsicID(Old),
                      *FunctionType::get(Result, Types, /*isVarArg=*/false));
  if (!Declaration)
    return nullptr;
  CallInst *New = IRBuilder<>(&Old).CreateCall(Declaration, Arguments);
  New->copyMetadata(Old);
  New->takeName(&Old);
  return New;
}
