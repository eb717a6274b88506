//===- ForeignCalls.cpp - Resolve calls of other front ends ---------------===//

#include "Builtins/Foreign/ForeignCalls.h"
#include "Builtins/BuiltinTypes.h"
#include "Builtins/Foreign/ClangFunctions.h"
#include "Builtins/Foreign/IntrinsicNames.h"
#include "Builtins/Foreign/MangledTypes.h"
#include "FrontEnd/Kernels/KernelParameters.h"
#include "FrontEnd/RedeclaredBuiltins.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace llvm::KGPU;
using clang::BuiltinElement;
using clang::BuiltinFunction;
using clang::BuiltinPointer;
using clang::BuiltinTypeCode;

/// How strictly the types of an overload are compared. Front ends mangle some
/// functions with other address spaces, and atomics with another signedness of
/// the operand.
enum class Match { Exact, IgnoreSign, IgnoreAddressSpace };

static bool isPointer(const BuiltinTypeCode &T) {
  return T.Pointer != BuiltinPointer::None;
}

static BuiltinElement withoutSign(BuiltinElement Element) {
  switch (Element) {
  case BuiltinElement::Uint:
    return BuiltinElement::Int;
  case BuiltinElement::Ulong:
    return BuiltinElement::Long;
  default:
    return Element;
  }
}

static bool isSameType(const BuiltinTypeCode &Ours,
                       const BuiltinTypeCode &Foreign, bool Is64Bit,
                       Match Wanted) {
  BuiltinElement Element = Ours.Element, Other = Foreign.Element;
  if (Element == BuiltinElement::SizeT)
    Element = Is64Bit ? BuiltinElement::Ulong : BuiltinElement::Uint;
  if (Wanted == Match::IgnoreSign && !isPointer(Ours)) {
    Element = withoutSign(Element);
    Other = withoutSign(Other);
  }
  return Element == Other && Ours.Width == Foreign.Width &&
         Ours.Atomic == Foreign.Atomic &&
         (Ours.Pointer == Foreign.Pointer ||
          (Wanted == Match::IgnoreAddressSpace && isPointer(Ours) &&
           isPointer(Foreign)));
}

static const BuiltinFunction *findBuiltin(const Function &F, bool Is64Bit) {
  // Variadic functions have no overloads, and aren't mangled.
  if (F.isVarArg())
    if (const auto *Family = clang::findBuiltinFamily(F.getName()))
      return &Family->getFunctions(Is64Bit).front();
  const MangledName Name(F.getName());
  const clang::BuiltinFamily *Family =
      Name.IsKnown ? clang::findBuiltinFamily(Name.Base) : nullptr;
  if (!Family)
    return nullptr;
  for (Match Wanted :
       {Match::Exact, Match::IgnoreSign, Match::IgnoreAddressSpace})
    for (const BuiltinFunction &F : Family->getFunctions(Is64Bit)) {
      unsigned N = 0;
      if (F.NumParams == Name.Parameters.size() &&
          all_of(Name.Parameters, [&](const BuiltinTypeCode &Type) {
            return isSameType(F.getParamType(N++), Type, Is64Bit, Wanted);
          }))
        return &F;
    }
  return nullptr;
}

/// Whether all uses of \p From are calls that a function of type \p To can
/// replace, with casts of pointers.
static bool canRedirect(const Function &From, const FunctionType &To) {
  const FunctionType &Type = *From.getFunctionType();
  return Type.getReturnType() == To.getReturnType() &&
         Type.getNumParams() == To.getNumParams() &&
         Type.isVarArg() == To.isVarArg() &&
         all_of(zip(Type.params(), To.params()),
                [](const auto &Pair) {
                  const auto [A, B] = Pair;
                  return A == B || (A->isPointerTy() && B->isPointerTy());
                }) &&
         all_of(From.users(), [&](const User *U) {
           const auto *Call = dyn_cast<CallInst>(U);
           return Call && Call->getCalledFunction() == &From;
         });
}

static void redirectCalls(Function &From, Function &To) {
  for (User *U : make_early_inc_range(From.users())) {
    auto *Call = cast<CallInst>(U);
    IRBuilder<> B(Call);
    for (const Argument &A : To.args()) {
      Use &Arg = Call->getArgOperandUse(A.getArgNo());
      if (Arg->getType() != A.getType())
        Arg = B.CreatePointerBitCastOrAddrSpaceCast(Arg, A.getType());
    }
    // There is no double precision, so printf takes floats.
    for (Use &VarArg : drop_begin(Call->args(), To.arg_size()))
      if (VarArg->getType()->isDoubleTy())
        VarArg = B.CreateFPTrunc(VarArg, B.getFloatTy());
    Call->setCalledFunction(&To);
  }
  From.eraseFromParent();
}

static bool isUndefined(const Function &F) {
  return F.isDeclaration() && !F.isIntrinsic() && !F.use_empty() &&
         !clang::findBuiltinFunction(F.getName());
}

/// Lowers the parameters of the kernel that \p Node describes to those that the
/// runtime passes. Returns the updated description.
static MDNode *lowerKernel(const MDNode &Node) {
  SmallVector<Metadata *, 8> Parts(Node.op_begin(), Node.op_end());
  auto *Old = mdconst::dyn_extract_or_null<Function>(Parts[0]);
  if (!Old)
    return MDNode::get(Node.getContext(), Parts);
  SmallVector<unsigned, 4> Samplers;
  for (const Argument &A : Old->args())
    if (isSampler(A) && A.getType()->isPointerTy())
      Samplers.push_back(A.getArgNo());
  Parts[0] = nullptr;
  Function *Kernel = lowerKernelParameters(*Old);
  Parts[0] = ValueAsMetadata::get(Kernel);
  IRBuilder<> B(&*Kernel->getEntryBlock().getFirstInsertionPt());
  for (unsigned N : Samplers)
    B.CreateCall(KGPU::getDeclaration(
                     Kernel->getParent(),
                     Intrinsic::opencl_kernel_argument_samplert_fake_use),
                 Kernel->getArg(N));
  return MDNode::get(Node.getContext(), Parts);
}

static void lowerKernels(Module &M) {
  NamedMDNode *List = M.getNamedMetadata("opencl.kernels");
  if (!List)
    return;
  const SmallVector<MDNode *, 8> Kernels(List->operands());
  SmallVector<MDNode *, 8> Complete;
  for (const MDNode *Node : Kernels)
    Complete.push_back(lowerKernel(*Node));
  List->clearOperands();
  for (MDNode *Node : Complete)
    List->addOperand(Node);
}

void KGPU::resolveBuiltinCalls(Module &M) {
  lowerKernels(M);
  const bool Is64Bit = M.getDataLayout().getPointerSize(GLOBAL_ADDR_SPACE) == 8;
  for (Function &F : make_early_inc_range(M)) {
    if (!isUndefined(F))
      continue;
    const BuiltinFunction *Builtin = findBuiltin(F, Is64Bit);
    if (Builtin && canRedirect(F, *getBuiltinType(M, *Builtin)))
      redirectCalls(F, *declareBuiltin(M, *Builtin));
  }
}

/// Returns the built-in function for a float function of C's math library, such
/// as tan for tanf. Returns null if there is none.
static const BuiltinFunction *findCFunction(Module &M, const Function &F) {
  StringRef Name = F.getName();
  const clang::BuiltinFamily *Family =
      Name.consume_back("f")
          ? clang::findBuiltinFamily(Name == "scalbn" ? "ldexp" : Name)
          : nullptr;
  if (Family)
    for (const BuiltinFunction &Same : Family->getFunctions(/*Is64Bit=*/false))
      if (getBuiltinType(M, Same) == F.getFunctionType())
        return &Same;
  return nullptr;
}

/// Returns the runtime routine with the name of \p F, which the program
/// declares. Returns null if there is none.
static const BuiltinFunction *findRoutine(Module &M, const Function &F) {
  if (const BuiltinFunction *Known = clang::findBuiltinFunction(
          F.getFnAttribute(clang::BuiltinNameAttribute).getValueAsString()))
    return Known;
  // Other front ends don't add the attribute.
  const clang::BuiltinFamily *Family =
      clang::isInternalRoutine(F.getName())
          ? clang::findBuiltinFamily(F.getName())
          : nullptr;
  const bool Is64Bit = M.getDataLayout().getPointerSize(GLOBAL_ADDR_SPACE) == 8;
  if (Family)
    for (const BuiltinFunction &Same : Family->getFunctions(Is64Bit))
      if (getBuiltinType(M, Same) == F.getFunctionType())
        return &Same;
  return nullptr;
}

namespace {
/// A string function of the C library, and the function of ours that implements
/// it. The first arguments are pointers, the others integers.
struct StringFunction {
  StringLiteral Name, LibraryName;
  unsigned NumPointers, NumIntegers;
  unsigned ResultBits; ///< 0: a pointer into the string
};
} // namespace

static constexpr StringFunction StringFunctions[] = {
    {"memcmp", "__c_memcmp", 2, 1, 32}, {"bcmp", "__c_memcmp", 2, 1, 32},
    {"strcmp", "__c_strcmp", 2, 0, 32}, {"strncmp", "__c_strncmp", 2, 1, 32},
    {"strlen", "__c_strlen", 1, 0, 64}, {"memchr", "__c_memchr", 1, 2, 0},
};

static bool isCallOf(const StringFunction &Known, const CallInst &Call) {
  const auto IsExpected = [&](const Use &Argument) {
    return Call.getArgOperandNo(&Argument) < Known.NumPointers
               ? Argument->getType()->isPointerTy()
               : Argument->getType()->isIntegerTy();
  };
  return Call.arg_size() == Known.NumPointers + Known.NumIntegers &&
         (Known.ResultBits ? Call.getType()->isIntegerTy()
                           : Call.getType()->isPointerTy()) &&
         all_of(Call.args(), IsExpected);
}

/// Converts the arguments: the widths of pointers and sizes depend on the
/// program, but not in the library.
static bool replaceStringFunction(Function &F) {
  const auto *Known =
      find_if(StringFunctions, [&](const StringFunction &Function) {
        return Function.Name == F.getName();
      });
  SmallVector<CallInst *, 8> Calls;
  if (Known == std::end(StringFunctions) || !findCalls(F, Calls) ||
      !all_of(Calls, [&](CallInst *Call) { return isCallOf(*Known, *Call); }))
    return false;

  IRBuilder<> B(F.getContext());
  Type *Text = B.getInt8PtrTy(GENERIC_ADDR_SPACE);
  SmallVector<Type *, 3> Types(Known->NumPointers, Text);
  Types.append(Known->NumIntegers, B.getInt64Ty());
  Type *Result = Known->ResultBits ? B.getIntNTy(Known->ResultBits) : Text;
  const FunctionCallee Replacement = F.getParent()->getOrInsertFunction(
      Known->LibraryName, FunctionType::get(Result, Types, false));
  const auto Convert = [&](Value *V, Type *To) {
    return V->getType()->isPointerTy() ? castPointer(B, V, To)
                                       : B.CreateZExtOrTrunc(V, To);
  };
  for (CallInst *Call : Calls) {
    B.SetInsertPoint(Call);
    SmallVector<Value *, 3> Arguments;
    for (const auto [V, Ty] : zip(Call->args(), Types))
      Arguments.push_back(Convert(V, Ty));
    Call->replaceAllUsesWith(
        Convert(B.CreateCall(Replacement, Arguments), Call->getType()));
    Call->eraseFromParent();
  }
  F.removeDeadConstantUsers();
  F.eraseFromParent();
  return true;
}

bool KGPU::resolveKnownNames(Module &M) {
  bool CallsBuiltins = false;
  for (Function &F : make_early_inc_range(M)) {
    if (!isUndefined(F))
      continue;
    Function *Known = findNamedIntrinsic(F, *F.getFunctionType());
    if (!Known) {
      const BuiltinFunction *Same = findCFunction(M, F);
      if (!Same)
        Same = findRoutine(M, F);
      // Declared with the type of F, since size_t is wider than pointers in
      // some programs.
      if (Same)
        Known = dyn_cast<Function>(
            M.getOrInsertFunction(Same->getName(), F.getFunctionType())
                .getCallee());
      CallsBuiltins |= Known != nullptr;
    }
    if (Known) {
      F.replaceAllUsesWith(Known);
      F.eraseFromParent();
    } else if (replaceStringFunction(F)) {
      CallsBuiltins = true;
    }
  }
  return CallsBuiltins;
}
