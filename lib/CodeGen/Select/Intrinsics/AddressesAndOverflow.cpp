//===- AddressesAndOverflow.cpp - Select address and overflow intrinsics --===//
//
// Selects intrinsics for the sum of an address and an offset, additions and
// subtractions that also return a carry or borrow, byte swaps, and the
// reduction of an angle to the range from -pi to pi.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Intrinsics/Handlers.h"
#include "IR/Metadata/Marks.h"

using namespace llvm;

static const TargetRegisterClass *const Full = &KGPU::FullRCRegClass;

bool llvm::KGPUHandleCalcAddr(KGPUFastISel &S, const CallInst &I, ResultFlags) {
  // No user is left if memory instructions have folded the addition.
  if (!S.needToLowerInstAtDefSite(I, /*AllUses=*/false))
    return true;
  Register Dst = S.getKGPURegForValue(&I);
  unsigned Count = S.getNumRegsForValue(&I);
  const Value *Offset = I.getArgOperand(1);
  Register Base = S.getKGPURegForValue(I.getArgOperand(0));
  if (isa<ConstantPointerNull>(Offset)) {
    S.copyRegs(Dst, Base, Count);
    return true;
  }
  Register Sum = S.getKGPURegForValue(Offset);
  if (Count == 1) {
    S.emit(KGPU::IADDrr, Dst, {Base, Sum}, Mod::Default);
    return true;
  }
  bool IsNonNegative =
      !S.Program.isKernel() ||
      I.getModule()->getNamedMetadata(KGPU::Mark::NonNegativeOffsets);
  S.enforceGPRFor64bitVal(Base, /*IsPair=*/true);
  if (IsNonNegative)
    S.buildUnsignedAdd64(Dst, Base, Sum);
  else
    S.buildSignedAdd64(Dst, Base, Sum);
  return true;
}

//===----------------------------------------------------------------------===//
// Overflow
//===----------------------------------------------------------------------===//

// The result is a structure: the sum or difference, then the carry or borrow in
// a half register.

/// Defines the first member of the structure, \p Result. Returns the register
/// class of the operands.
static const TargetRegisterClass *
buildResult(KGPUFastISel &S, const CallInst &I, const ALU2OpcodeSet &FullSet,
            const ALU2OpcodeSet &HalfSet, Register Result) {
  EVT VT = S.getLegalType(I.getArgOperand(0)->getType());
  KCLC_ASSERT((VT == MVT::i16 || VT == MVT::i32) &&
              "Unsupported type in Overflow Sub \n");
  S.BuildALU2MI(I, VT == MVT::i32 ? FullSet : HalfSet, Result, Mod::Default);
  return S.getRegClassFor(VT);
}

static void writeOverflow(KGPUFastISel &S, Register Result, Register Overflow) {
  S.generateConvertIfNeeded(MVT::i16, Overflow);
  S.FastEmit_copy(Result + 1, Overflow);
}

bool llvm::KGPUHandleOverflowUAdd(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags) {
  Register Dst = S.getKGPURegForValue(&I);
  const TargetRegisterClass *RC =
      buildResult(S, I, ALU2(IADD), ALU2(HIADD), Dst);
  // The addition has wrapped around if its result is less than an operand.
  const Value *Other = I.getArgOperand(isa<Constant>(I.getArgOperand(0)));
  writeOverflow(S, Dst,
                S.emit(RC == Full ? KGPU::UCMP32rr : KGPU::UCMP16rr, RC,
                       {Dst, S.getKGPURegForValue(Other), CMP_LT},
                       Mod::Default));
  return true;
}

bool llvm::KGPUHandleOverflowUSub(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags) {
  Register Dst = S.getKGPURegForValue(&I);
  Register Borrow = S.MRI.createVirtualRegister(
      buildResult(S, I, ALU2(ISUB), ALU2(HISUB), Dst));
  S.KGPUFastEmitCompare(I, CmpInst::ICMP_ULT, Borrow, I.getArgOperand(0),
                        I.getArgOperand(1));
  writeOverflow(S, Dst, Borrow);
  return true;
}

//===----------------------------------------------------------------------===//
// Short sequences
//===----------------------------------------------------------------------===//

bool llvm::KGPUHandleBSwap(KGPUFastISel &S, const CallInst &I, ResultFlags) {
  EVT VT = S.getLegalType(I.getType());
  KCLC_ASSERT((VT == MVT::i16 || VT == MVT::i32) &&
              "Unsupported bswap data type");
  uint64_t Mods = S.GetDefaultModsAndMakeUniform(I);
  Register Dst = S.getKGPURegForValue(&I);
  Register X = S.getKGPURegForValue(I.getArgOperand(0));
  S.enforceGPR(X, VT);
  if (VT == MVT::i16) {
    const TargetRegisterClass *Half = &KGPU::HalfRCRegClass;
    S.emit(KGPU::HORrr, Dst,
           {S.emit(KGPU::HISHLri, Half, {X, 8}, Mods),
            S.emit(KGPU::HISHRri, Half, {X, 8}, Mods)},
           Mods);
    return true;
  }
  // With X = b3 b2 b1 b0:
  //
  //    E              b2     b3^b1  b2^b0  b1
  //    Swapped        b2^b0  b1     b2     b3^b1
  //    Outer          b2     0      0      b1
  //    their XOR      b0     b1     b2     b3
  Register E = S.emit(KGPU::XORrr, Full,
                      {S.emit(KGPU::ISHLri, Full, {X, 8}, Mods),
                       S.emit(KGPU::ISHRri, Full, {X, 8}, Mods)},
                      Mods);
  Register Swapped = S.emit(KGPU::ORrr, Full,
                            {S.emit(KGPU::ISHLri, Full, {E, 16}, Mods),
                             S.emit(KGPU::ISHRri, Full, {E, 16}, Mods)},
                            Mods);
  Register Outer = S.emit(KGPU::ANDrr, Full,
                          {E, S.KGPUFastEmit_i(MVT::i32, 0xFF0000FF)}, Mods);
  S.emit(KGPU::XORrr, Dst, {Swapped, Outer}, Mods);
  return true;
}

/// Reduces the angle x to the period from -pi to pi: fract(x / 2pi + 1/2) * 2pi
/// - pi.
bool llvm::KGPUSelectPIReduceIntrinsic(KGPUFastISel &S, const CallInst &I,
                                       ResultFlags) {
  EVT VT = S.getLegalType(I.getType());
  KCLC_ASSERT(VT == MVT::f16 || VT == MVT::f32);
  bool IsHalf = VT == MVT::f16;
  const TargetRegisterClass *RC =
      IsHalf ? &KGPU::HalfRCRegClass : &KGPU::FullRCRegClass;
  auto Constant = [&](double Value) {
    return cast<ConstantFP>(ConstantFP::get(I.getType(), Value));
  };
  unsigned Mul = IsHalf ? KGPU::HFMULrr : KGPU::FMULrr;
  unsigned Add = IsHalf ? KGPU::HFADDri : KGPU::FADDri;
  Register X = S.getKGPURegForValue(I.getArgOperand(0));
  Register Turns =
      S.emit(Mul, RC, {X, S.KGPUFastEmit_f(Constant(0.15915493667125702))},
             Mod::Default);
  Turns = S.emit(Add, RC, {Turns, Constant(0.5)}, Mod::Default);
  Register Fraction = S.MRI.createVirtualRegister(RC);
  S.generateFract(VT, Fraction, Turns);
  Register Angle = S.emit(
      Mul, RC, {Fraction, S.KGPUFastEmit_f(Constant(6.2831854820251465))},
      Mod::Default);
  S.emit(Add, S.getKGPURegForValue(&I), {Angle, Constant(3.1415927410125732)},
         Mod::Default | Mod::Neg1);
  return true;
}
