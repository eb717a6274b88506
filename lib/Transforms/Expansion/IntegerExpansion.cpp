//===- IntegerExpansion.cpp - Integers that instructions lack -------------===//

#include "Chip/TargetFeatures.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/Expansion/ExpansionPasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

class IntegerExpansion : public FunctionPass {
public:
  static char ID;
  IntegerExpansion() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
};

/// Builds what replaces one call, in front of it.
class Expansion {
public:
  explicit Expansion(CallInst &Call) : Call(Call), B(&Call) {}

  /// Null if the call stays.
  Value *expand();

private:
  Value *arg(unsigned N) const { return Call.getArgOperand(N); }
  Value *call(unsigned Id, ArrayRef<Value *> Arguments, Type *Overload) {
    return B.CreateCall(KGPU::getDeclaration(Call.getModule(), Id, Overload),
                        Arguments);
  }
  Value *dot(unsigned Mode, Value *X, Value *Y, Value *Addend) {
    return B.CreateCall(Call.getCalledFunction(),
                        {B.getInt32(Mode), X, Y, Addend});
  }

  Value *insertField();
  Value *insertShortField();
  Value *extractField(bool Signed);
  Value *computeInUpperBytes(bool Raise);
  Value *countSignBits();
  Value *countLeadingZeros();
  Value *computeWider(unsigned Width, bool Signed);
  Value *computeByte();
  Value *multiplyBytes();
  Value *splitSignedFactor(unsigned Mode);
  Value *multiplyAndAdd(bool Signed);

  CallInst &Call;
  IRBuilder<> B;
};

} // namespace

//===----------------------------------------------------------------------===//
// Bit fields that are no words
//===----------------------------------------------------------------------===//

Value *Expansion::insertField() {
  Type *T = Call.getType();
  Constant *Ones = Constant::getAllOnesValue(T);
  Value *Width = arg(0), *Offset = B.CreateAnd(arg(1), 63);
  // An empty field may start behind the last bit.
  Value *Field = B.CreateNot(B.CreateShl(Ones, Width));
  Value *Mask = B.CreateSelect(B.CreateICmpEQ(Width, ConstantInt::get(T, 64)),
                               Ones, B.CreateShl(Field, Offset));
  return B.CreateOr(B.CreateAnd(B.CreateShl(arg(2), Offset), Mask),
                    B.CreateAnd(arg(3), B.CreateNot(Mask)));
}

/// The instruction masks words. A shorter field leaves their upper bits alone.
Value *Expansion::insertShortField() {
  Type *Word = Call.getType()->getWithNewBitWidth(32);
  SmallVector<Value *, 4> Words;
  for (Value *V : Call.args())
    Words.push_back(B.CreateZExt(V, Word));
  return B.CreateTrunc(call(Intrinsic::kgpu_bfi, Words, Word), Call.getType());
}

Value *Expansion::extractField(bool Signed) {
  Type *T = Call.getType();
  Constant *Zero = Constant::getNullValue(T);
  Value *Width = arg(0), *Unused = B.CreateSub(ConstantInt::get(T, 64), Width);
  Value *Top = B.CreateShl(arg(2), B.CreateSub(Unused, arg(1)));
  return B.CreateSelect(B.CreateICmpEQ(Width, Zero), Zero,
                        Signed ? B.CreateAShr(Top, Unused)
                               : B.CreateLShr(Top, Unused));
}

//===----------------------------------------------------------------------===//
// Single bytes, in registers of 16 bits
//===----------------------------------------------------------------------===//

/// The limits that the hardware knows, and the bits that it takes for the first
/// ones, are those of the upper byte.
Value *Expansion::computeInUpperBytes(bool Raise) {
  Type *T = Call.getType(), *Wide = T->getWithNewBitWidth(16);
  SmallVector<Value *, 2> Operands;
  for (Value *V : Call.args()) {
    Value *Byte = B.CreateZExt(V, Wide);
    Operands.push_back(Raise ? B.CreateShl(Byte, 8) : Byte);
  }
  return B.CreateTrunc(
      B.CreateLShr(call(getIntrinsicID(Call), Operands, Wide), 8), T);
}

Value *Expansion::countSignBits() {
  Type *T = Call.getType(), *Wide = T->getWithNewBitWidth(16);
  Value *All = call(Intrinsic::kgpu_clzs, B.CreateSExt(arg(0), Wide), Wide);
  return B.CreateTrunc(B.CreateSub(All, ConstantInt::get(Wide, 8)), T);
}

/// That of zero has all bits, however many there are.
Value *Expansion::countLeadingZeros() {
  Type *T = Call.getType(), *Wide = T->getWithNewBitWidth(16);
  Value *Upper = B.CreateShl(B.CreateZExt(arg(0), Wide), 8);
  return B.CreateTrunc(call(Intrinsic::kgpu_clz, Upper, Wide), T);
}

Value *Expansion::computeWider(unsigned Width, bool Signed) {
  Type *T = Call.getType(), *Wide = T->getWithNewBitWidth(Width);
  SmallVector<Value *, 4> Operands;
  for (Value *V : Call.args())
    Operands.push_back(V->getType() == T ? B.CreateIntCast(V, Wide, Signed)
                                         : V);
  return B.CreateTrunc(call(getIntrinsicID(Call), Operands, Wide), T);
}

/// Null if the register's other bits do no harm.
Value *Expansion::computeByte() {
  switch (getIntrinsicID(Call)) {
  case Intrinsic::kgpu_bfrev:
    return computeInUpperBytes(/*Raise=*/false);
  case Intrinsic::kgpu_iadd_sat:
  case Intrinsic::kgpu_isub_sat:
  case Intrinsic::kgpu_uadd_sat:
  case Intrinsic::kgpu_usub_sat:
    return computeInUpperBytes(/*Raise=*/true);
  case Intrinsic::kgpu_clz:
    return countLeadingZeros();
  case Intrinsic::kgpu_clzs:
    return countSignBits();
  case Intrinsic::kgpu_iadd_shr:
  case Intrinsic::kgpu_iselge:
  case Intrinsic::kgpu_iselgt:
  case Intrinsic::kgpu_iselx:
  case Intrinsic::kgpu_isub_shr:
    return computeWider(16, /*Signed=*/true);
  case Intrinsic::kgpu_ctz:
  case Intrinsic::kgpu_sad:
  case Intrinsic::kgpu_uadd_shr:
  case Intrinsic::kgpu_usub_shr:
    return computeWider(16, /*Signed=*/false);
  case Intrinsic::kgpu_subgroup_reduce_int:
  case Intrinsic::kgpu_subgroup_inclusive_int:
  case Intrinsic::kgpu_subgroup_exclusive_int: {
    const auto Operation = cast<ConstantInt>(arg(0))->getZExtValue();
    return computeWider(16,
                        Operation == OpSignedMin || Operation == OpSignedMax);
  }
  default:
    return nullptr;
  }
}

//===----------------------------------------------------------------------===//
// Dot products of four bytes
//===----------------------------------------------------------------------===//

/// A signed byte is its low seven bits less its highest one. No sum of four
/// products leaves the range, so only the last step saturates.
Value *Expansion::splitSignedFactor(unsigned Mode) {
  const unsigned Part = Mode & ~(DotSignedY | DotSaturate | DotSubtract);
  Value *X = arg(1), *Zero = B.getInt32(0);
  Value *Low = dot(Part, X, B.CreateAnd(arg(2), 0x7F7F7F7F), Zero);
  Value *Negated =
      dot(Part | DotSubtract, X, B.CreateAnd(arg(2), 0x80808080), Low);
  Value *From = arg(3), *Taken = Negated;
  if (Mode & DotSubtract) {
    From = B.CreateNeg(Negated);
    Taken = arg(3);
  }
  return Mode & DotSaturate
             ? call(Intrinsic::kgpu_isub_sat, {From, Taken}, B.getInt32Ty())
             : B.CreateSub(From, Taken);
}

/// Without signed factors, older chips saturate the sum as a signed number and
/// newer ones as an unsigned number.
Value *Expansion::multiplyBytes() {
  const unsigned Mode = cast<ConstantInt>(arg(0))->getZExtValue();
  if (Mode & DotSignedY)
    return getTargetFeatureFlag(KF_MIXED_SIGN_DOT) ? nullptr
                                                   : splitSignedFactor(Mode);
  const bool SignedSum = Mode & DotSigned;
  if (!(Mode & DotSaturate) || Mode & DotSignedX ||
      SignedSum != getTargetFeatureFlag(KF_SIGNED_DOT_SATURATION))
    return nullptr;
  Value *Products = dot(Mode & ~DotSaturate, arg(1), arg(2), B.getInt32(0));
  const auto Last =
      Mode & DotSubtract
          ? (SignedSum ? Intrinsic::kgpu_isub_sat : Intrinsic::kgpu_usub_sat)
          : (SignedSum ? Intrinsic::kgpu_iadd_sat : Intrinsic::kgpu_uadd_sat);
  return call(Last, {Products, arg(3)}, B.getInt32Ty());
}

//===----------------------------------------------------------------------===//
// A product and a sum
//===----------------------------------------------------------------------===//

/// Two halves may have a whole product.
Value *Expansion::multiplyAndAdd(bool Signed) {
  Type *T = Call.getType();
  Value *Product =
      T->isIntegerTy(32) && arg(0)->getType()->isIntegerTy(16)
          ? B.CreateCall(KGPU::getDeclaration(Call.getModule(),
                                              Signed ? Intrinsic::kgpu_mul16
                                                     : Intrinsic::kgpu_umul16),
                         {arg(0), arg(1)})
          : B.CreateMul(B.CreateIntCast(arg(0), T, Signed),
                        B.CreateIntCast(arg(1), T, Signed));
  const bool Saturate = !cast<ConstantInt>(arg(3))->isZero();
  return Saturate ? call(Signed ? Intrinsic::kgpu_iadd_sat
                                : Intrinsic::kgpu_uadd_sat,
                         {Product, arg(2)}, T)
                  : B.CreateAdd(Product, arg(2));
}

Value *Expansion::expand() {
  const unsigned Width = Call.getType()->getScalarSizeInBits();
  if (Value *Byte = Width == 8 ? computeByte() : nullptr)
    return Byte;
  switch (getIntrinsicID(Call)) {
  // Only words have instructions for these.
  case Intrinsic::kgpu_smad24:
    return Width < 32 ? computeWider(32, /*Signed=*/true) : nullptr;
  case Intrinsic::kgpu_mmadsh:
  case Intrinsic::kgpu_umad24:
  case Intrinsic::kgpu_umad32:
  case Intrinsic::kgpu_umadsh:
    return Width < 32 ? computeWider(32, /*Signed=*/false) : nullptr;
  case Intrinsic::kgpu_bfi:
    if (Width == 64)
      return insertField();
    return Width < 32 ? insertShortField() : nullptr;
  case Intrinsic::kgpu_ibfe:
    return Width == 64 ? extractField(/*Signed=*/true) : nullptr;
  case Intrinsic::kgpu_ubfe:
    return Width == 64 ? extractField(/*Signed=*/false) : nullptr;
  case Intrinsic::kgpu_dot_product_acc:
    return multiplyBytes();
  case Intrinsic::kgpu_dp_imad:
    return multiplyAndAdd(/*Signed=*/true);
  case Intrinsic::kgpu_dp_umad:
    return multiplyAndAdd(/*Signed=*/false);
  default:
    return nullptr;
  }
}

char IntegerExpansion::ID;
INITIALIZE_PASS(IntegerExpansion, "kgpu-integer-expansion", "Integer expansion",
                false, false)

FunctionPass *llvm::createIntegerExpansionPass() {
  return new IntegerExpansion;
}

bool IntegerExpansion::runOnFunction(Function &F) {
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(instructions(F))) {
    // What replaces one call may end with another.
    auto *Call = dyn_cast<CallInst>(&I);
    while (Value *New = Call ? Expansion(*Call).expand() : nullptr) {
      Call->replaceAllUsesWith(New);
      Call->eraseFromParent();
      Call = dyn_cast<CallInst>(New);
      Changed = true;
    }
  }
  return Changed;
}
