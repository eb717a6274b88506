//===- KernelStubGen.cpp - Split kernels that the program calls -----------===//
//
// Kernels have another calling convention than functions. If the program calls
// a kernel, its body becomes a function for these calls, and the new kernel
// calls that function:
//
//   kernel void f() { body }   ->   void __kernelbody_f() { body }
//                                   kernel void f() { __kernelbody_f(); }
//
// Has to run before the inliner. A kernel's body can contain calls that
// describe the kernel, such as its required work-group size. These move to the
// new kernel: they must not be inlined into the kernels that call the function.
//
//===----------------------------------------------------------------------===//

#include "IR/KernelQueries.h"
#include "IR/Metadata/KernelList.h"
#include "IR/Rewrite/CalledKernels.h"
#include "Passes.h"
#include "Support/Recovery.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class KernelStubGen : public ModulePass {
public:
  static char ID;
  KernelStubGen() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
  StringRef getPassName() const override {
    return "OpenCL Kernel Stub Generation";
  }
};
} // namespace

static bool isCall(const Use &U) {
  const auto *Call = dyn_cast<CallBase>(U.getUser());
  return Call && Call->isCallee(&U);
}

static Function &createStub(Function &Body) {
  Function &Stub = *Function::Create(Body.getFunctionType(), Body.getLinkage(),
                                     "", Body.getParent());
  Stub.takeName(&Body);
  Stub.copyAttributesFrom(&Body);
  IRBuilder<> B(BasicBlock::Create(Stub.getContext(), "kernelStubBB", &Stub));
  SmallVector<Value *, 8> Arguments;
  for (unsigned I = 0; I != Body.arg_size(); ++I) {
    Stub.getArg(I)->setName(Body.getArg(I)->getName());
    Arguments.push_back(Stub.getArg(I));
  }
  CallInst *Call = B.CreateCall(&Body, Arguments);
  Call->setAttributes(Body.getAttributes().removeFnAttributes(B.getContext()));
  B.CreateRetVoid();

  for (Instruction &I : make_early_inc_range(Body.getEntryBlock()))
    if (KGPU::isKernelDescription(I)) {
      I.moveBefore(Call);
      for (Use &Operand : I.operands())
        if (const auto *A = dyn_cast<Argument>(Operand))
          Operand.set(Arguments[A->getArgNo()]);
    }
  return Stub;
}

static void replaceInKernelList(Function &Body, Function &Stub) {
  NamedMDNode *Kernels = KGPU::getKernelList(*Body.getParent());
  KCLC_ASSERT(Kernels && "opencl kernels cannot be found in medadata!");
  if (MDNode *Entry = KGPU::findEntry(Kernels, Body))
    Entry->replaceOperandWith(0, ValueAsMetadata::get(&Stub));
}

bool KernelStubGen::runOnModule(Module &M) {
  SmallVector<Function *, 4> Called;
  for (Function &F : M)
    if (!F.isDeclaration() && KGPU::isOpenclKernelFunction(F) &&
        any_of(F.uses(), isCall))
      Called.push_back(&F);
  for (Function *F : Called) {
    Function &Stub = createStub(*F);
    F->setName(KernelBodyPrefix + Stub.getName());
    F->replaceUsesWithIf(&Stub, [](Use &U) { return !isCall(U); });
    replaceInKernelList(*F, Stub);
    KGPU::convertToFunction(*F);
  }
  return !Called.empty();
}

char KernelStubGen::ID;
INITIALIZE_PASS(KernelStubGen, "kgpu-kernel-stubs",
                "Split kernels that the program calls", false, false)

ModulePass *llvm::createKernelStubGenPass() { return new KernelStubGen; }
