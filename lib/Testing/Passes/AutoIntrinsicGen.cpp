//===- AutoIntrinsicGen.cpp - Replace functions with intrinsics -----------===//
//
// Replaces functions of a built-in library whose name is that of an intrinsic
// with a call of it, even if the module defines them. Only for modules that are
// parts of such a library: in programs, this would also replace the user's
// functions with such a name.
//
//===----------------------------------------------------------------------===//

#include "Builtins/Foreign/IntrinsicNames.h"
#include "llvm/IR/Attributes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool>
    Disabled("no-emit-cl-intrinsic",
             cl::desc("Do not emit OpenCL intrinsic automatically (Useful to "
                      "create C-based runtime)"));

namespace llvm {
void initializeAutoIntrinsicGenPass(PassRegistry &);
} // namespace llvm

namespace {
class AutoIntrinsicGen : public ModulePass {
public:
  static char ID;
  AutoIntrinsicGen() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
  StringRef getPassName() const override {
    return "OpenCL Auto Intrinsic Generation Pass";
  }
};
} // namespace

/// Replaces the body of \p F with a call of \p Intrinsic, whose result is
/// zero-extended if necessary.
static void setBody(Function &F, Function &Intrinsic) {
  F.deleteBody();
  IRBuilder<> B(BasicBlock::Create(F.getContext(), "entry", &F));
  SmallVector<Value *, 4> Arguments;
  for (Argument &A : F.args())
    Arguments.push_back(&A);
  Value *Result = B.CreateCall(&Intrinsic, Arguments);
  if (F.getReturnType()->isVoidTy())
    B.CreateRetVoid();
  else
    B.CreateRet(Result->getType() == F.getReturnType()
                    ? Result
                    : B.CreateZExt(Result, F.getReturnType()));
}

/// Returns the 32-bit intrinsic for a work-item function that returns a 64-bit
/// size_t, or null if \p F is another function.
static Function *findWideQuery(const Function &F) {
  if (!F.getReturnType()->isIntegerTy(64) || F.arg_size() != 1 ||
      !F.getName().startswith("__HW_get_"))
    return nullptr;
  Type *Int = Type::getInt32Ty(F.getContext());
  return KGPU::findNamedIntrinsic(F, *FunctionType::get(Int, {Int}, false));
}

bool AutoIntrinsicGen::runOnModule(Module &M) {
  if (Disabled)
    return false;
  bool Changed = false;
  for (Function &F : make_early_inc_range(M)) {
    if (F.isIntrinsic() || (F.isDeclaration() && F.use_empty()))
      continue;
    if (Function *Query = F.isDeclaration() ? findWideQuery(F) : nullptr) {
      setBody(F, *Query);
      F.setLinkage(GlobalValue::LinkOnceAnyLinkage);
    } else if (Function *Intrinsic =
                   KGPU::findNamedIntrinsic(F, *F.getFunctionType())) {
      if (F.isDeclaration()) {
        F.replaceAllUsesWith(Intrinsic);
        F.eraseFromParent();
      } else {
        setBody(F, *Intrinsic);
        F.addFnAttr(Attribute::AlwaysInline);
      }
    } else {
      continue;
    }
    Changed = true;
  }
  return Changed;
}

char AutoIntrinsicGen::ID;
INITIALIZE_PASS(AutoIntrinsicGen, "kgpu-auto-intrinsics",
                "Replace functions with intrinsics", false, false)
