//===- ClangFunctions.cpp - Lower functions that Clang implements ---------===//

#include "Builtins/Foreign/ClangFunctions.h"
#include "Builtins/BuiltinTypes.h"
#include "Builtins/Foreign/ClangAtomics.h"
#include "IR/AddressSpaces.h"
#include "Support/Recovery.h"
#include "llvm/Analysis/MemoryBuiltins.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;
using namespace llvm::KGPU;
using clang::BuiltinFunction;

bool KGPU::findCalls(Function &F, SmallVectorImpl<CallInst *> &Calls) {
  SmallVector<Value *, 4> Callees = {&F};
  for (User *U : F.users())
    if (isa<ConstantExpr>(U))
      Callees.push_back(U);
  for (Value *Callee : Callees)
    for (User *U : Callee->users()) {
      auto *Call = dyn_cast<CallInst>(U);
      if (Call && Call->getCalledOperand() == Callee)
        Calls.push_back(Call);
      else if (!is_contained(Callees, U))
        return false;
    }
  return true;
}

Value *KGPU::castPointer(IRBuilder<> &B, Value *Pointer, Type *To) {
  const unsigned Spaces[] = {Pointer->getType()->getPointerAddressSpace(),
                             To->getPointerAddressSpace()};
  if (Spaces[0] != Spaces[1] && is_contained(Spaces, CONSTANT_ADDR_SPACE))
    return B.CreateIntToPtr(B.CreatePtrToInt(Pointer, B.getInt64Ty()), To);
  return B.CreatePointerBitCastOrAddrSpaceCast(Pointer, To);
}

/// Clang initialises samplers with a call, whose argument is the value.
/// Replaces the call with that value.
static void lowerSamplers(Module &M) {
  Function *F = M.getFunction("__translate_sampler_initializer");
  if (!F)
    return;
  SmallVector<CallInst *, 8> Calls;
  if (!findCalls(*F, Calls))
    return;
  for (CallInst *Call : Calls) {
    IRBuilder<> B(Call);
    Value *Setting =
        B.CreateZExtOrTrunc(Call->getArgOperand(0), B.getInt32Ty());
    Call->replaceAllUsesWith(B.CreateIntToPtr(Setting, Call->getType()));
    Call->eraseFromParent();
  }
  F->removeDeadConstantUsers();
  F->eraseFromParent();
}

/// Returns the built-in function that is equivalent to an intrinsic of Clang's
/// __builtin_ functions.
static StringRef getMathFunction(Intrinsic::ID Id) {
  switch (Id) {
  case Intrinsic::ceil:
    return "ceil";
  case Intrinsic::cos:
    return "cos";
  case Intrinsic::exp:
    return "exp";
  case Intrinsic::floor:
    return "floor";
  case Intrinsic::fma:
    return "fma";
  case Intrinsic::log:
    return "log";
  case Intrinsic::log10:
    return "log10";
  case Intrinsic::nearbyint:
  case Intrinsic::rint:
  case Intrinsic::roundeven:
    return "rint";
  case Intrinsic::pow:
    return "pow";
  case Intrinsic::powi:
    return "pown";
  case Intrinsic::round:
    return "round";
  case Intrinsic::sin:
    return "sin";
  case Intrinsic::trunc:
    return "trunc";
  default:
    return "";
  }
}

static void lowerMathIntrinsics(Module &M) {
  for (Function &F : make_early_inc_range(M)) {
    const StringRef Name = getMathFunction(F.getIntrinsicID());
    if (Name.empty())
      continue;
    for (const BuiltinFunction &Same :
         clang::findBuiltinFamily(Name)->getFunctions(/*Is64Bit=*/false))
      if (getBuiltinType(M, Same) == F.getFunctionType()) {
        F.replaceAllUsesWith(declareBuiltin(M, Same));
        F.eraseFromParent();
        break;
      }
  }
}

/// Emits the operation of a vector reduction for two elements.
static Value *combineElements(IRBuilder<> &B, Intrinsic::ID Reduction, Value *X,
                              Value *Y) {
  switch (Reduction) {
  case Intrinsic::vector_reduce_smax:
    return B.CreateBinaryIntrinsic(Intrinsic::smax, X, Y);
  case Intrinsic::vector_reduce_umax:
    return B.CreateBinaryIntrinsic(Intrinsic::umax, X, Y);
  case Intrinsic::vector_reduce_smin:
    return B.CreateBinaryIntrinsic(Intrinsic::smin, X, Y);
  case Intrinsic::vector_reduce_umin:
    return B.CreateBinaryIntrinsic(Intrinsic::umin, X, Y);
  case Intrinsic::vector_reduce_fmax:
    return B.CreateMaxNum(X, Y);
  case Intrinsic::vector_reduce_fmin:
    return B.CreateMinNum(X, Y);
  case Intrinsic::vector_reduce_and:
    return B.CreateAnd(X, Y);
  case Intrinsic::vector_reduce_or:
    return B.CreateOr(X, Y);
  case Intrinsic::vector_reduce_xor:
    return B.CreateXor(X, Y);
  default:
    KCLC_UNREACHABLE("Clang has no such reduction");
  }
}

static Value *expandReduction(IRBuilder<> &B, const IntrinsicInst &Reduction) {
  Value *Vector = Reduction.getArgOperand(0);
  Value *Result = B.CreateExtractElement(Vector, uint64_t(0));
  const unsigned Count =
      cast<FixedVectorType>(Vector->getType())->getNumElements();
  for (unsigned I = 1; I != Count; ++I)
    Result = combineElements(B, Reduction.getIntrinsicID(), Result,
                             B.CreateExtractElement(Vector, I));
  return Result;
}

/// Expands an intrinsic that the GPU's passes don't support. Returns null for
/// all others.
static Value *lowerIntrinsic(IRBuilder<> &B, IntrinsicInst &Call) {
  const Intrinsic::ID Id = Call.getIntrinsicID();
  Value *X = Call.getArgOperand(0);
  const auto RoundToInteger = [&](Intrinsic::ID Rounding) {
    return B.CreateSExtOrTrunc(
        B.CreateFPToSI(B.CreateUnaryIntrinsic(Rounding, X), B.getInt64Ty()),
        Call.getType());
  };
  switch (Id) {
  case Intrinsic::canonicalize:
    return X;
  case Intrinsic::lrint:
  case Intrinsic::llrint:
    return RoundToInteger(Intrinsic::rint);
  case Intrinsic::lround:
  case Intrinsic::llround:
    return RoundToInteger(Intrinsic::round);
  case Intrinsic::objectsize:
    return lowerObjectSizeCall(&Call, Call.getModule()->getDataLayout(),
                               /*TLI=*/nullptr, /*MustSucceed=*/true);
  default:
    return Call.getCalledFunction()->getName().startswith("llvm.vector.reduce.")
               ? expandReduction(B, Call)
               : nullptr;
  }
}

static void lowerIntrinsics(Module &M) {
  for (Function &F : make_early_inc_range(M)) {
    if (!F.isIntrinsic() || !F.arg_size())
      continue;
    for (User *U : make_early_inc_range(F.users())) {
      auto *Call = cast<IntrinsicInst>(U);
      IRBuilder<> B(Call);
      Value *Result = lowerIntrinsic(B, *Call);
      if (!Result)
        break;
      Call->replaceAllUsesWith(Result);
      Call->eraseFromParent();
    }
    if (F.use_empty())
      F.eraseFromParent();
  }
}

/// Replaces \p Old, a pointer that Clang assumes to be private, with \p New.
/// The macro that calls the function casts the result immediately, so most
/// users are casts.
static void replacePointer(CallInst &Old, Value *New) {
  for (User *U : make_early_inc_range(Old.users())) {
    auto *Cast = dyn_cast<CastInst>(U);
    if (!Cast)
      continue;
    IRBuilder<> B(Cast);
    Cast->replaceAllUsesWith(Cast->getType()->isPointerTy()
                                 ? castPointer(B, New, Cast->getType())
                                 : B.CreatePtrToInt(New, Cast->getType()));
    Cast->eraseFromParent();
  }
  if (!Old.use_empty()) {
    IRBuilder<> B(&Old);
    Old.replaceAllUsesWith(castPointer(B, New, Old.getType()));
  }
  Old.eraseFromParent();
}

/// Clang's memchr returns a private pointer for strings in any address space.
/// Changes its result to the type of the argument.
static void fixMemchrTypes(Module &M) {
  Function *F = M.getFunction("memchr");
  SmallVector<CallInst *, 8> Calls;
  // Stored modules may have other uses, which are diagnosed later.
  if (!F || !F->isDeclaration() || !findCalls(*F, Calls))
    return;
  for (CallInst *Call : Calls) {
    Value *Text = Call->arg_empty() ? nullptr : Call->getArgOperand(0);
    if (!Text || !Text->getType()->isPointerTy() ||
        Text->getType() == Call->getType())
      continue;
    IRBuilder<> B(Call);
    const SmallVector<Value *, 3> Arguments(Call->args());
    auto *Type = FunctionType::get(
        Text->getType(), Call->getFunctionType()->params(), /*isVarArg=*/false);
    Value *Found =
        B.CreateCall(Type, B.CreateBitCast(F, Type->getPointerTo()), Arguments);
    replacePointer(*Call, Found);
  }
  F->removeDeadConstantUsers();
}

void KGPU::lowerClangFunctions(Module &M) {
  lowerIntrinsics(M);
  fixMemchrTypes(M);
  lowerSamplers(M);
  lowerClangAtomics(M);
  lowerMathIntrinsics(M);
}
