//===- OpaqueGenericPointers.cpp - Hide inttoptr from InferAddressSpaces --===//
//
// LLVM's InferAddressSpaces replaces a generic pointer with a pointer to a
// specific address space if it only ever points there. It would also convert
// integers that the program uses as generic pointers: a function returns (Node
// *)-1 for an error, and its caller compares the result with that, or by
// "(size_t)p >= (size_t)-4095". Converted to a local address, -1 has another
// value.
//
// This pass hides such constants from InferAddressSpaces: as inttoptr
// instructions, they remain generic. It does the same with null in comparisons
// other than for equality.
//
//   icmp eq %p, inttoptr (i32 -1)   ->   %e = inttoptr i32 -1
//                                        icmp eq %p, %e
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
                "Hide inttoptr from InferAddressSpaces", false, false)

FunctionPass *llvm::createOpaqueGenericPointersPass() {
  return new OpaqueGenericPointers;
}

static bool isGeneric(const Type *T) {
  const auto *Pointer = dyn_cast<PointerType>(T->getScalarType());
  return Pointer && Pointer->getAddressSpace() == GENERIC_ADDR_SPACE;
}

static bool isGenericIntToPtr(const Constant &C) {
  const auto *Expression = dyn_cast<ConstantExpr>(&C);
  return Expression && Expression->getOpcode() == Instruction::IntToPtr &&
         isGeneric(C.getType());
}

/// Null remains null in other address spaces, which is all that comparisons for
/// equality need. Relational comparisons need the generic addresses.
static bool hideComparedNull(Instruction &I) {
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
  SmallVector<Instruction *, 4> Users;
  bool Changed = false;
  for (Instruction &I : instructions(F)) {
    Changed |= hideComparedNull(I);
    if (any_of(I.operand_values(), [](const Value *V) {
          const auto *C = dyn_cast<Constant>(V);
          return C && isGenericIntToPtr(*C);
        }))
      Users.push_back(&I);
  }
  for (Instruction *User : Users)
    Changed |= KGPU::ConstantExpansion(isGenericIntToPtr).run(*User);
  return Changed;
}
