//===- ExpandAddressConstants.cpp - Expand constant address arithmetic ----===//
//
// Constant propagation folds the addresses of variables, and all arithmetic on
// them, to constant expressions. This pass expands them to instructions again:
// such expressions can take exponential time (AddressExpressions.h). Also,
// later passes expect that an instruction with only constant operands has been
// folded already. For "p != p + 64", which hasn't, they would apply a rule that
// isn't meant for constants.
//
//===----------------------------------------------------------------------===//

#include "IR/Rewrite/AddressExpressions.h"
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
    return KGPU::expandAddressArithmetic(F);
  }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
  }
};
} // namespace

INITIALIZE_PASS(ExpandAddressConstants, "kgpu-expand-address-constants",
                "Expand constant address arithmetic", false, false)

FunctionPass *llvm::createExpandAddressConstantsPass() {
  return new ExpandAddressConstants;
}
