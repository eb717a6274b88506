//===- AddressesAndOverflow.cpp - Sums with a carry, and short sequences --===//

#include "CodeGen/Select/Intrinsics/Handlers.h"

using namespace llvm;

static const TargetRegisterClass *const Full = &KGPU::FullRCRegClass;

bool llvm::KGPUHandleCalcAddr(KGPUFastISel &S, const CallInst &I, ResultFlags) {
  // Memory instructions take the sum apart again.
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
      !S.isCLKernelModule() ||
      I.getModule()->getNamedMetadata("llvm.nonnegative_offset.enable");
  S.enforceGPRFor64bitVal(Base, /*IsPair=*/true);
  if (IsNonNegative)
    S.buildUnsignedSum64(Dst, Base, Sum);
  else
    S.buildSignedSum64(Dst, Base, Sum);
  return true;
}

//===----------------------------------------------------------------------===//
// Overflow
//===----------------------------------------------------------------------===//

// The result is a structure: the sum, then the carry or borrow in a half
// register.

static EVT getOverflowType(KGPUFastISel &S, const CallInst &I) {
  EVT VT = S.getLegalType(I.getArgOperand(0)->getType());
  KCLC_ASSERT((VT == MVT::i16 || VT == MVT::i32) &&
              "Unsupported type in Overflow Sub \n");
  return VT;
}

bool llvm::KGPUHandleOverflowUAdd(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags Flags) {
  bool IsFull = getOverflowType(S, I) == MVT::i32;
  uint64_t Mods = Mod::Default | (Flags.Saturate ? Mod::Sat : 0);
  Register Dst = S.getKGPURegForValue(&I);
  S.BuildALU2MI(I, IsFull ? ALU2(IADD) : ALU2(HIADD), Dst, Mods);
  // The sum has wrapped if it is below either operand.
  const Value *Other = I.getArgOperand(isa<Constant>(I.getArgOperand(0)));
  Register Carry =
      S.emit(IsFull ? KGPU::UCMP32rr : KGPU::UCMP16rr,
             IsFull ? Full : &KGPU::HalfRCRegClass,
             {Dst, S.getKGPURegForValue(Other), CMP_LT}, Mod::Default);
  S.generateConvertIfNeeded(MVT::i16, Carry);
  S.FastEmit_copy(Dst + 1, Carry);
  return true;
}

bool llvm::KGPUHandleOverflowUSub(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags Flags) {
  bool IsFull = getOverflowType(S, I) == MVT::i32;
  uint64_t Mods = Mod::Default | (Flags.Saturate ? Mod::Sat : 0);
  Register Dst = S.getKGPURegForValue(&I);
  S.BuildALU2MI(I, IsFull ? ALU2(ISUB) : ALU2(HISUB), Dst, Mods);
  Register Borrow =
      S.MRI.createVirtualRegister(IsFull ? Full : &KGPU::HalfRCRegClass);
  S.KGPUFastEmitCompare(I, CmpInst::ICMP_ULT, Borrow, I.getArgOperand(0),
                        I.getArgOperand(1));
  S.generateConvertIfNeeded(MVT::i16, Borrow);
  S.FastEmit_copy(Dst + 1, Borrow);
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
  // Bytes b3 b2 b1 b0. E holds the bytes that each one has to be combined with;
  // its outer bytes stand where they belong, its halves the wrong way round.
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

/// The angle x in the period around 0: fract(x / 2pi + 1/2) * 2pi - pi.
bool llvm::KGPUSelectPIReduceIntrinsic(KGPUFastISel &S, const CallInst &I,
                                       ResultFlags Flags) {
  EVT VT = S.getLegalType(I.getType());
  KCLC_ASSERT(VT == MVT::f16 || VT == MVT::f32);
  bool IsHalf = VT == MVT::f16;
  const TargetRegisterClass *RC =
      IsHalf ? &KGPU::HalfRCRegClass : &KGPU::FullRCRegClass;
  uint64_t Mods = Mod::Default | (Flags.Saturate ? Mod::Sat : 0);
  auto Constant = [&](double Value) {
    return cast<ConstantFP>(ConstantFP::get(I.getType(), Value));
  };
  unsigned Mul = IsHalf ? KGPU::HFMULrr : KGPU::FMULrr;
  unsigned Add = IsHalf ? KGPU::HFADDri : KGPU::FADDri;
  Register X = S.getKGPURegForValue(I.getArgOperand(0));
  Register Turns = S.emit(
      Mul, RC, {X, S.KGPUFastEmit_f(Constant(0.15915493667125702))}, Mods);
  Turns = S.emit(Add, RC, {Turns, Constant(0.5)}, Mods);
  Register Fraction = S.MRI.createVirtualRegister(RC);
  S.generateFract(VT, Fraction, Turns, Flags.Saturate);
  Register Angle =
      S.emit(Mul, RC,
             {Fraction, S.KGPUFastEmit_f(Constant(6.2831854820251465))}, Mods);
  S.emit(Add, S.getKGPURegForValue(&I), {Angle, Constant(3.1415927410125732)},
         Mods | Mod::Neg1);
  return true;
}
