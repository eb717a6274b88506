//===- RayTracingCalls.cpp - Lower ray-tracing functions to intrinsics ----===//
//
// OpenCL C has no built-in functions for these intrinsics. Ray-tracing kernels
// declare functions with certain names instead, whose calls are replaced here:
//
//   call <4 x i32> @llvm_kgpu_ldib_uint4(i32 %a, i32 %b, i32 %c, <2 x i32> %d)
//
// becomes
//
//   call <4 x i32> @llvm.kgpu.load.uav(i32 %a, i32 %b, i32 %c, <2 x i32> %d)
//
//===----------------------------------------------------------------------===//

#include "Driver/Instance.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace clang;
using namespace llvm;

/// Whether \p F has the types of the intrinsic. A scalar result matches a
/// vector with one element.
static bool hasTypesOf(const Function &F, const FunctionType &Intrinsic) {
  return F.getFunctionType()->params() == Intrinsic.params() &&
         F.getReturnType()->getScalarType() ==
             Intrinsic.getReturnType()->getScalarType();
}

static void replaceCalls(Function &F, Function &Intrinsic) {
  for (User *U : make_early_inc_range(F.users())) {
    auto *Call = dyn_cast<CallInst>(U);
    if (!Call || Call->getCalledFunction() != &F)
      continue;
    IRBuilder<> Builder(Call);
    Value *Result =
        Builder.CreateCall(&Intrinsic, SmallVector<Value *, 4>(Call->args()));
    if (!F.getReturnType()->isVectorTy())
      Result = Builder.CreateExtractElement(Result, uint64_t(0));
    Call->replaceAllUsesWith(Result);
    Call->eraseFromParent();
  }
}

/// Returns the overload types of intrinsic \p Id that match \p F; none if the
/// types of \p F are wrong.
static SmallVector<Type *, 2> getOverloadTypes(const Function &F, unsigned Id) {
  if (F.arg_size() != 4)
    return {};
  if (Id == Intrinsic::kgpu_rtu) {
    Type *Pointer = F.getArg(0)->getType();
    return Pointer->isPointerTy() ? SmallVector<Type *, 2>{Pointer}
                                  : SmallVector<Type *, 2>();
  }
  Type *Result = F.getReturnType(), *Address = F.getArg(3)->getType();
  if (!Result->isIntOrIntVectorTy() || !Address->isIntOrIntVectorTy())
    return {};
  if (!Result->isVectorTy())
    Result = FixedVectorType::get(Result, 1);
  return {Result, Address};
}

void clanglib::lowerRayTracingCalls(Module &M) const {
  static constexpr struct {
    StringLiteral Name;
    unsigned Id;
  } Functions[] = {{"llvm_kgpu_rtu", Intrinsic::kgpu_rtu},
                   {"llvm_kgpu_ldib_uint4", Intrinsic::kgpu_load_uav},
                   {"llvm_kgpu_ldib_uint2", Intrinsic::kgpu_load_uav},
                   {"llvm_kgpu_ldib_uint1", Intrinsic::kgpu_load_uav}};
  for (const auto &[Name, Id] : Functions) {
    Function *F = M.getFunction(Name);
    if (!F || !F->isDeclaration())
      continue;
    SmallVector<Type *, 2> Types = getOverloadTypes(*F, Id);
    if (!Types.empty() &&
        hasTypesOf(*F, *KGPU::getType(M.getContext(), Id, Types)))
      replaceCalls(*F, *KGPU::getDeclaration(&M, Id, Types));
    else
      M.getContext().emitError("'" + Name + "' is declared with wrong types");
  }
}
