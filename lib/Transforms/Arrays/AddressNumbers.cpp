//===- AddressNumbers.cpp - Instructions for numbers from addresses -------===//

#include "Transforms/Arrays/AddressNumbers.h"
#include "IR/Rewrite/AddressNumber.h"
#include "Passes.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class AddressNumbers : public FunctionPass {
public:
  static inline char ID = 0;
  AddressNumbers() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override {
    return KGPU::computeAddressNumbers(F);
  }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
  }
};
} // namespace

INITIALIZE_PASS(AddressNumbers, "kgpu-address-numbers",
                "Compute numbers from addresses", false, false)

FunctionPass *llvm::createAddressNumbersPass() { return new AddressNumbers; }
