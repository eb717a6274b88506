//===- ForeignCalls.cpp - Functions that other front ends leave undefined -===//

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

/// Front ends disagree about qualifiers, about the spaces of some pointers, and
/// about the sign of what is added to an atomic object.
enum class Match { Exact, OfAnySign, OfAnySpace };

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

static bool agree(const BuiltinTypeCode &Own, const BuiltinTypeCode &Foreign,
                  bool Is64Bit, Match Wanted) {
  BuiltinElement Element = Own.Element, Other = Foreign.Element;
  if (Element == BuiltinElement::SizeT)
    Element = Is64Bit ? BuiltinElement::Ulong : BuiltinElement::Uint;
  if (Wanted == Match::OfAnySign && !isPointer(Own)) {
    Element = withoutSign(Element);
    Other = withoutSign(Other);
  }
  return Element == Other && Own.Width == Foreign.Width &&
         Own.Atomic == Foreign.Atomic &&
         (Own.Pointer == Foreign.Pointer ||
          (Wanted == Match::OfAnySpace && isPointer(Own) &&
           isPointer(Foreign)));
}

static const BuiltinFunction *findBuiltin(const Function &F, bool Is64Bit) {
  // Functions without overloads have their plain names.
  if (F.isVarArg())
    if (const auto *Family = clang::findBuiltinFamily(F.getName()))
      return &Family->getFunctions(Is64Bit).front();
  const MangledName Name(F.getName());
  const clang::BuiltinFamily *Family =
      Name.IsKnown ? clang::findBuiltinFamily(Name.Base) : nullptr;
  if (!Family)
    return nullptr;
  for (Match Wanted : {Match::Exact, Match::OfAnySign, Match::OfAnySpace})
    for (const BuiltinFunction &F : Family->getFunctions(Is64Bit)) {
      unsigned N = 0;
      if (F.NumParams == Name.Parameters.size() &&
          all_of(Name.Parameters, [&](const BuiltinTypeCode &Type) {
            return agree(F.getParamType(N++), Type, Is64Bit, Wanted);
          }))
        return &F;
    }
  return nullptr;
}

/// Whether calls of the one function can be calls of the other, with casts of
/// their pointers.
static bool fits(const Function &From, const FunctionType &To) {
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
      Use &Given = Call->getArgOperandUse(A.getArgNo());
      if (Given->getType() != A.getType())
        Given = B.CreatePointerBitCastOrAddrSpaceCast(Given, A.getType());
    }
    // Without doubles, printf takes a float as it is.
    for (Use &More : drop_begin(Call->args(), To.arg_size()))
      if (More->getType()->isDoubleTy())
        More = B.CreateFPTrunc(More, B.getFloatTy());
    Call->setCalledFunction(&To);
  }
  From.eraseFromParent();
}

static bool isUndefined(const Function &F) {
  return F.isDeclaration() && !F.isIntrinsic() && !F.use_empty() &&
         !clang::findBuiltinFunction(F.getName());
}

/// Gives kernels the parameters that the runtime passes; \p Node describes one.
static MDNode *completeKernel(const MDNode &Node) {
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

static void completeKernels(Module &M) {
  NamedMDNode *List = M.getNamedMetadata("opencl.kernels");
  if (!List)
    return;
  const SmallVector<MDNode *, 8> Kernels(List->operands());
  SmallVector<MDNode *, 8> Complete;
  for (const MDNode *Node : Kernels)
    Complete.push_back(completeKernel(*Node));
  List->clearOperands();
  for (MDNode *Node : Complete)
    List->addOperand(Node);
}

void KGPU::resolveBuiltinCalls(Module &M) {
  completeKernels(M);
  const bool Is64Bit = M.getDataLayout().getPointerSize(GLOBAL_ADDR_SPACE) == 8;
  for (Function &F : make_early_inc_range(M)) {
    if (!isUndefined(F))
      continue;
    const BuiltinFunction *Own = findBuiltin(F, Is64Bit);
    if (Own && fits(F, *getBuiltinType(M, *Own)))
      redirectCalls(F, *declareBuiltin(M, *Own));
  }
}

/// The function of OpenCL C that does what one of C's for floats does.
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

/// The routine that \p F names, which some source has declared.
static const BuiltinFunction *findRoutine(Module &M, const Function &F) {
  if (const BuiltinFunction *Known = clang::findBuiltinFunction(
          F.getFnAttribute(clang::BuiltinNameAttribute).getValueAsString()))
    return Known;
  // Other front ends don't say which one.
  const clang::BuiltinFamily *Family =
      clang::isNameOfRoutine(F.getName())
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
/// A function of C's for text, and the library's own. Texts come first, then
/// numbers.
struct TextFunction {
  StringLiteral Name, Own;
  unsigned NumTexts, NumNumbers;
  unsigned ResultBits; ///< 0: a place in the text
};
} // namespace

static constexpr TextFunction TextFunctions[] = {
    {"memcmp", "__c_memcmp", 2, 1, 32}, {"bcmp", "__c_memcmp", 2, 1, 32},
    {"strcmp", "__c_strcmp", 2, 0, 32}, {"strncmp", "__c_strncmp", 2, 1, 32},
    {"strlen", "__c_strlen", 1, 0, 64}, {"memchr", "__c_memchr", 1, 2, 0},
};

static bool isCallOf(const TextFunction &Known, const CallInst &Call) {
  const auto IsGood = [&](const Use &Argument) {
    return Call.getArgOperandNo(&Argument) < Known.NumTexts
               ? Argument->getType()->isPointerTy()
               : Argument->getType()->isIntegerTy();
  };
  return Call.arg_size() == Known.NumTexts + Known.NumNumbers &&
         (Known.ResultBits ? Call.getType()->isIntegerTy()
                           : Call.getType()->isPointerTy()) &&
         all_of(Call.args(), IsGood);
}

/// Each form of a program has pointers and sizes of its own.
static bool replaceTextFunction(Function &F) {
  const auto *Known = find_if(TextFunctions, [&](const TextFunction &Function) {
    return Function.Name == F.getName();
  });
  SmallVector<CallInst *, 8> Calls;
  if (Known == std::end(TextFunctions) || !findCalls(F, Calls) ||
      !all_of(Calls, [&](CallInst *Call) { return isCallOf(*Known, *Call); }))
    return false;

  IRBuilder<> B(F.getContext());
  Type *Text = B.getInt8PtrTy(GENERIC_ADDR_SPACE);
  SmallVector<Type *, 3> Types(Known->NumTexts, Text);
  Types.append(Known->NumNumbers, B.getInt64Ty());
  Type *Result = Known->ResultBits ? B.getIntNTy(Known->ResultBits) : Text;
  const FunctionCallee Own = F.getParent()->getOrInsertFunction(
      Known->Own, FunctionType::get(Result, Types, false));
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
        Convert(B.CreateCall(Own, Arguments), Call->getType()));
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
      // With the types of F: in some forms of a program, sizes are wider than
      // pointers.
      if (Same)
        Known = dyn_cast<Function>(
            M.getOrInsertFunction(Same->getName(), F.getFunctionType())
                .getCallee());
      CallsBuiltins |= Known != nullptr;
    }
    if (Known) {
      F.replaceAllUsesWith(Known);
      F.eraseFromParent();
    } else if (replaceTextFunction(F)) {
      CallsBuiltins = true;
    }
  }
  return CallsBuiltins;
}
