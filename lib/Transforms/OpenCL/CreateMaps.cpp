//===- CreateMaps.cpp - Replace insertelement chains with calls -----------===//
//
// Replaces the insertelement instructions that define all elements of a vector
// with one call of llvm.kgpu.icreate.map4 or a similar intrinsic, which returns
// a vector of its arguments.
//
// Off by default: LLVM's passes optimise insertelement, but not these calls.
// Scalarize.cpp later creates them for vectors that remain.
//
//===----------------------------------------------------------------------===//

#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool> DisableForConstructors(
    "no-create-map-vec-cons", cl::init(true),
    cl::desc("Disables the use of create_map intrinsics for lowering vector "
             "constructors (on targets that support them)"));
static cl::opt<bool> DisableForBuiltins(
    "no-create-map-cl-builtins", cl::init(true),
    cl::desc("Disables the use of create_map intrinsics to lower the body of "
             "OpenCL vector builtins (on targets that support them)"));

namespace {
class CreateMaps : public FunctionPass {
public:
  static char ID;
  CreateMaps() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
  }
};
} // namespace

/// The elements of the vector that \p Last completes. Returns none if some are
/// missing, or if an intermediate vector has other users.
static SmallVector<Value *, 16> getElements(InsertElementInst &Last) {
  SmallVector<Value *, 16> Elements(
      cast<FixedVectorType>(Last.getType())->getNumElements());
  unsigned Missing = Elements.size();
  for (Value *V = &Last; Missing; V = cast<User>(V)->getOperand(0)) {
    auto *Insert = dyn_cast<InsertElementInst>(V);
    const auto *Index =
        Insert ? dyn_cast<ConstantInt>(Insert->getOperand(2)) : nullptr;
    if (!Index || Index->uge(Elements.size()) ||
        (Insert != &Last && !Insert->hasOneUse()))
      return {};
    Value *&Element = Elements[Index->getZExtValue()];
    if (!Element) {
      Element = Insert->getOperand(1);
      --Missing;
    }
  }
  return Elements;
}

/// If all elements are results of calls, the vector is from a built-in
/// function, which calls the scalar function for each element.
static bool isEnabledFor(ArrayRef<Value *> Elements) {
  if (Elements.size() < 2)
    return false;
  return all_of(Elements, [](const Value *V) { return isa<CallInst>(V); })
             ? !DisableForBuiltins
             : !DisableForConstructors;
}

bool CreateMaps::runOnFunction(Function &F) {
  bool Changed = false;
  SmallVector<InsertElementInst *, 16> Vectors;
  for (Instruction &I : instructions(F))
    if (auto *Insert = dyn_cast<InsertElementInst>(&I))
      Vectors.push_back(Insert);
  for (InsertElementInst *Last : reverse(Vectors)) {
    if (Last->use_empty()) {
      Last->eraseFromParent();
      Changed = true;
      continue;
    }
    const SmallVector<Value *, 16> Elements = getElements(*Last);
    if (!isEnabledFor(Elements))
      continue;
    IRBuilder<> B(Last);
    Last->replaceAllUsesWith(B.CreateCall(
        KGPU::getCreateMapDeclaration(F.getParent(), Elements.size(),
                                      Last->getType()->getScalarType()),
        Elements, "kgpu.create.map"));
    Last->eraseFromParent();
    Changed = true;
  }
  return Changed;
}

char CreateMaps::ID;
INITIALIZE_PASS(CreateMaps, "kgpu-create-maps",
                "Replace insertelement chains with calls", false, false)

FunctionPass *llvm::createCreateMapsPass() {
  return DisableForConstructors && DisableForBuiltins ? nullptr
                                                      : new CreateMaps;
}
