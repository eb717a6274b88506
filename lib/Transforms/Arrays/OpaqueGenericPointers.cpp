//===- OpaqueGenericPointers.cpp - Generic pointers to nothing ------------===//
//
// A function may return (Node *)-1 for an error, and its caller ask for that,
// or by "(size_t)p >= (size_t)-4095". Where the other pointers turn out to lead
// to local memory, LLVM would take such a constant for a place there, too.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "IR/ConstantExpansion.h"
#include "Passes.h"
#include "Transforms/Arrays/ArrayPasses.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class OpaqueGenericPointers : public FunctionPass {
public:
  static inline char ID = 0;
  OpaqueGenericPointers() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
  }
};
} // namespace

INITIALIZE_PASS(OpaqueGenericPointers, "kgpu-opaque-generic-pointers",
                "Let instructions make pointers of numbers", false, false)

FunctionPass *llvm::createOpaqueGenericPointersPass() {
  return new OpaqueGenericPointers;
}

static bool isGeneric(const Type *T) {
  const auto *Pointer = dyn_cast<PointerType>(T->getScalarType());
  return Pointer && Pointer->getAddressSpace() == GENERIC_ADDR_SPACE;
}

static bool isPointerOfNumber(const Constant &C) {
  const auto *Expression = dyn_cast<ConstantExpr>(&C);
  return Expression && Expression->getOpcode() == Instruction::IntToPtr &&
         isGeneric(C.getType());
}

/// A null pointer is null in each memory, but only equality says no more.
static bool makeNumberOfNull(Instruction &I) {
  auto *Compare = dyn_cast<ICmpInst>(&I);
  if (!Compare || Compare->isEquality())
    return false;
  bool Changed = false;
  for (Use &U : Compare->operands())
    if (isa<ConstantPointerNull>(U) && isGeneric(U->getType())) {
      U.set(new IntToPtrInst(
          ConstantInt::get(Type::getInt32Ty(I.getContext()), 0), U->getType(),
          "", &I));
      Changed = true;
    }
  return Changed;
}

bool OpaqueGenericPointers::runOnFunction(Function &F) {
  SmallVector<Instruction *, 4> Readers;
  bool Changed = false;
  for (Instruction &I : instructions(F)) {
    Changed |= makeNumberOfNull(I);
    if (any_of(I.operand_values(), [](const Value *V) {
          const auto *C = dyn_cast<Constant>(V);
          return C && isPointerOfNumber(*C);
        }))
      Readers.push_back(&I);
  }
  for (Instruction *Reader : Readers)
    Changed |= KGPU::ConstantExpansion(isPointerOfNumber).run(*Reader);
  return Changed;
}
