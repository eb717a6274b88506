//===- SoftwareFloats.cpp - Lower float arithmetic to library calls -------===//
//
// For tests: replaces scalar single-precision additions, subtractions and
// multiplications with calls of functions that only use integer arithmetic, to
// compare their results with the GPU's. With the option
// replace-extra-for-fptest, also replaces comparisons.
//
//===----------------------------------------------------------------------===//

#include "IR/Rewrite/MangleHelper.h"
#include "Passes.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool> ReplaceArithmetic(
    "replace-extra-flt-instrs",
    cl::desc(
        "Replaces fadd, fsub and fmul instruction with software versions"));
static cl::opt<bool> ReplaceForTests(
    "replace-extra-for-fptest",
    cl::desc("Replaces fadd, fsub, fmul, cvt and cmp instruction"
             "                      with software versions with FPTest suffix "
             "for arithmetic instr"));

namespace {
class SoftwareFloats : public ModulePass {
public:
  static char ID;
  SoftwareFloats() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
};
} // namespace

/// The function that replaces \p I; empty if \p I isn't replaced.
static StringRef getFunctionName(const Instruction &I) {
  switch (I.getOpcode()) {
  case Instruction::FAdd:
    return ReplaceForTests ? "__faddFPTest" : "__fadd";
  case Instruction::FSub:
    return ReplaceForTests ? "__fsubFPTest" : "__fsub";
  case Instruction::FMul:
    return ReplaceForTests ? "__fmulFPTest" : "__fmul";
  case Instruction::FCmp:
    return ReplaceForTests ? "__fcmp" : "";
  default:
    return "";
  }
}

static void replace(Instruction &I, StringRef Name) {
  IRBuilder<> B(&I);
  SmallVector<Value *, 3> Arguments = {I.getOperand(0), I.getOperand(1)};
  SmallVector<Type *, 3> Types(2, B.getFloatTy());
  std::string Symbol;
  if (const auto *Comparison = dyn_cast<FCmpInst>(&I)) {
    Arguments.push_back(B.getInt32(Comparison->getPredicate()));
    Types.push_back(B.getInt32Ty());
    Symbol = MangleHelper::mangleInstructionToFnNameWithReturnTy(
        Name, /*IsSigned=*/true, I);
  } else {
    Symbol =
        MangleHelper::mangleInstructionToFnName(Name, /*IsSigned=*/true, I);
  }
  const FunctionCallee Function = I.getModule()->getOrInsertFunction(
      Symbol, FunctionType::get(I.getType(), Types, false));
  I.replaceAllUsesWith(B.CreateCall(Function, Arguments));
  I.eraseFromParent();
}

bool SoftwareFloats::runOnModule(Module &M) {
  bool Changed = false;
  for (Function &F : M)
    for (Instruction &I : make_early_inc_range(instructions(F))) {
      const StringRef Name = getFunctionName(I);
      if (Name.empty() || !I.getOperand(0)->getType()->isFloatTy())
        continue;
      replace(I, Name);
      Changed = true;
    }
  return Changed;
}

char SoftwareFloats::ID;
INITIALIZE_PASS(SoftwareFloats, "kgpu-software-floats",
                "Lower float arithmetic to library calls", false, false)

ModulePass *llvm::createSoftwareFloatsPass() {
  return ReplaceArithmetic ? new SoftwareFloats : nullptr;
}
