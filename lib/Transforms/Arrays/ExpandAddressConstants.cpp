//===- ExpandAddressConstants.cpp - Instructions for numbers from addresses
//===//
//
// Constant propagation makes constants of the addresses of variables, and so of
// all that is computed from them. These become instructions again: the passes
// that follow take an instruction with nothing but constants for one that has
// been folded, and give "p != p + 64" a rule that was never meant for it.
//
//===----------------------------------------------------------------------===//

#include "IR/Rewrite/AddressNumber.h"
#include "Passes.h"
#include "Transforms/Arrays/ArrayPasses.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class ExpandAddressConstants : public FunctionPass {
public:
  static inline char ID = 0;
  ExpandAddressConstants() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override {
    return KGPU::computeAddressNumbers(F);
  }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
  }
};
} // namespace

INITIALIZE_PASS(ExpandAddressConstants, "kgpu-expand-address-constants",
                "Compute numbers from addresses", false, false)

FunctionPass *llvm::createExpandAddressConstantsPass() {
  return new ExpandAddressConstants;
}
