//===- IntegerExpansion.cpp - Expand unsupported integer operations -------===//
//
// Replaces calls of integer intrinsics that the chip has no instruction for
// with calls of other intrinsics and ordinary instructions:
//
// - Insertion and extraction of bit fields in 64-bit integers, and insertion in
//   integers of less than 32 bits.
// - Operations on bytes, such as saturating additions: computed in 16 bits.
// - Multiply-adds with 24-bit factors and similar ones, if the result is
//   narrow: computed in 32 bits.
// - Dot products of four bytes, if the chip doesn't support the signedness of
//   the operands, or the limits to which the result saturates.
// - Multiply-adds whose sum can be wider than the factors, or saturate: a
//   multiplication and an addition.
//
//===----------------------------------------------------------------------===//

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

/// Emits the replacement of a call before it.
class Expansion {
public:
  explicit Expansion(CallInst &Call) : Call(Call), B(&Call) {}

  /// Returns null if the call doesn't need expansion.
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
  Value *insertNarrowField();
  Value *extractField(bool Signed);
  Value *computeInUpperByte(bool ShiftOperands);
  Value *countSignBits();
  Value *countLeadingZeros();
  Value *widen(unsigned Width, bool Signed);
  Value *expandByte();
  Value *expandDotProduct();
  Value *expandSignedY(unsigned Mode);
  Value *expandMultiplyAdd(bool Signed);

  CallInst &Call;
  IRBuilder<> B;
};

} // namespace

//===----------------------------------------------------------------------===//
// Bit fields of 64 bits and of less than 32
//===----------------------------------------------------------------------===//

Value *Expansion::insertField() {
  Type *T = Call.getType();
  Constant *Ones = Constant::getAllOnesValue(T);
  // The offset of an empty field may be 64.
  Value *Width = arg(0), *Offset = B.CreateAnd(arg(1), 63);
  Value *Field = B.CreateNot(B.CreateShl(Ones, Width));
  Value *Mask = B.CreateSelect(B.CreateICmpEQ(Width, ConstantInt::get(T, 64)),
                               Ones, B.CreateShl(Field, Offset));
  return B.CreateOr(B.CreateAnd(B.CreateShl(arg(2), Offset), Mask),
                    B.CreateAnd(arg(3), B.CreateNot(Mask)));
}

/// The 32-bit instruction only changes the bits of the field, which are all in
/// the narrower type.
Value *Expansion::insertNarrowField() {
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
// 8-bit operations, in registers of 16 bits
//===----------------------------------------------------------------------===//

/// Uses the upper byte of a 16-bit operation, which saturates at the same
/// limits as 8 bits. Bit reversal moves the byte there by itself, without
/// \p ShiftOperands.
Value *Expansion::computeInUpperByte(bool ShiftOperands) {
  Type *T = Call.getType(), *Wide = T->getWithNewBitWidth(16);
  SmallVector<Value *, 2> Operands;
  for (Value *V : Call.args()) {
    Value *Byte = B.CreateZExt(V, Wide);
    Operands.push_back(ShiftOperands ? B.CreateShl(Byte, 8) : Byte);
  }
  return B.CreateTrunc(
      B.CreateLShr(call(getIntrinsicID(Call), Operands, Wide), 8), T);
}

Value *Expansion::countSignBits() {
  Type *T = Call.getType(), *Wide = T->getWithNewBitWidth(16);
  Value *All = call(Intrinsic::kgpu_clzs, B.CreateSExt(arg(0), Wide), Wide);
  return B.CreateTrunc(B.CreateSub(All, ConstantInt::get(Wide, 8)), T);
}

/// The result for 0 is all ones at any width.
Value *Expansion::countLeadingZeros() {
  Type *T = Call.getType(), *Wide = T->getWithNewBitWidth(16);
  Value *Upper = B.CreateShl(B.CreateZExt(arg(0), Wide), 8);
  return B.CreateTrunc(call(Intrinsic::kgpu_clz, Upper, Wide), T);
}

/// Computes in integers of \p Width bits.
Value *Expansion::widen(unsigned Width, bool Signed) {
  Type *T = Call.getType(), *Wide = T->getWithNewBitWidth(Width);
  SmallVector<Value *, 4> Operands;
  for (Value *V : Call.args())
    Operands.push_back(V->getType() == T ? B.CreateIntCast(V, Wide, Signed)
                                         : V);
  return B.CreateTrunc(call(getIntrinsicID(Call), Operands, Wide), T);
}

/// Returns null if the 16-bit instruction is correct whatever the upper byte
/// contains.
Value *Expansion::expandByte() {
  switch (getIntrinsicID(Call)) {
  case Intrinsic::kgpu_bfrev:
    return computeInUpperByte(/*ShiftOperands=*/false);
  case Intrinsic::kgpu_iadd_sat:
  case Intrinsic::kgpu_isub_sat:
  case Intrinsic::kgpu_uadd_sat:
  case Intrinsic::kgpu_usub_sat:
    return computeInUpperByte(/*ShiftOperands=*/true);
  case Intrinsic::kgpu_clz:
    return countLeadingZeros();
  case Intrinsic::kgpu_clzs:
    return countSignBits();
  case Intrinsic::kgpu_iadd_shr:
  case Intrinsic::kgpu_iselge:
  case Intrinsic::kgpu_iselgt:
  case Intrinsic::kgpu_iselx:
  case Intrinsic::kgpu_isub_shr:
    return widen(16, /*Signed=*/true);
  case Intrinsic::kgpu_ctz:
  case Intrinsic::kgpu_sad:
  case Intrinsic::kgpu_uadd_shr:
  case Intrinsic::kgpu_usub_shr:
    return widen(16, /*Signed=*/false);
  case Intrinsic::kgpu_subgroup_reduce_int:
  case Intrinsic::kgpu_subgroup_inclusive_int:
  case Intrinsic::kgpu_subgroup_exclusive_int: {
    const auto Operation = cast<ConstantInt>(arg(0))->getZExtValue();
    return widen(16, Operation == OpSignedMin || Operation == OpSignedMax);
  }
  default:
    return nullptr;
  }
}

//===----------------------------------------------------------------------===//
// Dot products of four bytes
//===----------------------------------------------------------------------===//

/// Lowers signed bytes in Y to two products with unsigned ones: y = (y & 0x7F)
/// - (y & 0x80). A sum of four products can't overflow, so that only the final
/// addition saturates.
Value *Expansion::expandSignedY(unsigned Mode) {
  const unsigned ProductMode = Mode & ~(DotSignedY | DotSaturate | DotSubtract);
  Value *X = arg(1), *Zero = B.getInt32(0);
  Value *Low = dot(ProductMode, X, B.CreateAnd(arg(2), 0x7F7F7F7F), Zero);
  Value *Negated =
      dot(ProductMode | DotSubtract, X, B.CreateAnd(arg(2), 0x80808080), Low);
  Value *Minuend = arg(3), *Subtrahend = Negated;
  if (Mode & DotSubtract) {
    Minuend = B.CreateNeg(Negated);
    Subtrahend = arg(3);
  }
  return Mode & DotSaturate ? call(Intrinsic::kgpu_isub_sat,
                                   {Minuend, Subtrahend}, B.getInt32Ty())
                            : B.CreateSub(Minuend, Subtrahend);
}

/// If both factors are unsigned, older chips saturate to the signed range and
/// newer ones to the unsigned range. Expands the other case to a separate
/// addition.
Value *Expansion::expandDotProduct() {
  const unsigned Mode = cast<ConstantInt>(arg(0))->getZExtValue();
  if (Mode & DotSignedY)
    return getTargetFeatureFlag(KF_MIXED_SIGN_DOT) ? nullptr
                                                   : expandSignedY(Mode);
  const bool SignedSum = Mode & DotSigned;
  if (!(Mode & DotSaturate) || Mode & DotSignedX ||
      SignedSum != getTargetFeatureFlag(KF_SIGNED_DOT_SATURATION))
    return nullptr;
  Value *Products = dot(Mode & ~DotSaturate, arg(1), arg(2), B.getInt32(0));
  const auto FinalAdd =
      Mode & DotSubtract
          ? (SignedSum ? Intrinsic::kgpu_isub_sat : Intrinsic::kgpu_usub_sat)
          : (SignedSum ? Intrinsic::kgpu_iadd_sat : Intrinsic::kgpu_uadd_sat);
  return call(FinalAdd, {Products, arg(3)}, B.getInt32Ty());
}

//===----------------------------------------------------------------------===//
// Multiply-adds
//===----------------------------------------------------------------------===//

/// The product of 16-bit factors can have 32 bits.
Value *Expansion::expandMultiplyAdd(bool Signed) {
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
  if (Value *Byte = Width == 8 ? expandByte() : nullptr)
    return Byte;
  switch (getIntrinsicID(Call)) {
  // These only have instructions for 32 bits.
  case Intrinsic::kgpu_smad24:
    return Width < 32 ? widen(32, /*Signed=*/true) : nullptr;
  case Intrinsic::kgpu_mmadsh:
  case Intrinsic::kgpu_umad24:
  case Intrinsic::kgpu_umad32:
  case Intrinsic::kgpu_umadsh:
    return Width < 32 ? widen(32, /*Signed=*/false) : nullptr;
  case Intrinsic::kgpu_bfi:
    if (Width == 64)
      return insertField();
    return Width < 32 ? insertNarrowField() : nullptr;
  case Intrinsic::kgpu_ibfe:
    return Width == 64 ? extractField(/*Signed=*/true) : nullptr;
  case Intrinsic::kgpu_ubfe:
    return Width == 64 ? extractField(/*Signed=*/false) : nullptr;
  case Intrinsic::kgpu_dot_product_acc:
    return expandDotProduct();
  case Intrinsic::kgpu_dp_imad:
    return expandMultiplyAdd(/*Signed=*/true);
  case Intrinsic::kgpu_dp_umad:
    return expandMultiplyAdd(/*Signed=*/false);
  default:
    return nullptr;
  }
}

char IntegerExpansion::ID;
INITIALIZE_PASS(IntegerExpansion, "kgpu-integer-expansion",
                "Expand unsupported integer operations", false, false)

FunctionPass *llvm::createIntegerExpansionPass() {
  return new IntegerExpansion;
}

bool IntegerExpansion::runOnFunction(Function &F) {
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(instructions(F))) {
    // The replacement may be a call that needs expansion, too.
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
