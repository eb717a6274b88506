//===- AutoIntrinsicGen.cpp - Intrinsics in place of functions ------------===//
//
// A module may bring its own bodies for functions that are one intrinsic each.
// This pass makes the intrinsics of them. No pipeline has it, as it would take
// a program's own functions for those; it is for modules that are known to be
// parts of a library.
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

/// Gives \p F a body that calls \p Intrinsic and extends its result.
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

/// The intrinsic behind a query about work-items whose result is a size_t of 64
/// bits; null for other functions.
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
    } else if (Function *Same =
                   KGPU::findNamedIntrinsic(F, *F.getFunctionType())) {
      if (F.isDeclaration()) {
        F.replaceAllUsesWith(Same);
        F.eraseFromParent();
      } else {
        setBody(F, *Same);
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
                "Intrinsics in place of functions", false, false)
