//===- Bits.cpp - Select bit manipulation ---------------------------------===//
//
// Selects intrinsics that work on the bits of an integer:
//
// - insertion of a bit field, population count, leading and trailing zeros,
// - pairs of operations, such as a shift whose result is masked,
// - access to the two halves of a 64-bit integer, which are separate registers.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Intrinsics/Handlers.h"

using namespace llvm;

static const TargetRegisterClass *const Full = &KGPU::FullRCRegClass;
static const TargetRegisterClass *const Half = &KGPU::HalfRCRegClass;

/// (Insert << Offset & Mask) | (Base & ~Mask), where Mask has Width bits from
/// Offset on. The arguments are the width, the offset, Insert and Base.
bool llvm::KGPUSelectBFIIntrinsic(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags) {
  KCLC_ASSERT(I.getType()->isIntegerTy(32) && "bit field of another width");
  auto *WidthArg = dyn_cast<ConstantInt>(I.getArgOperand(0));
  auto *OffsetArg = dyn_cast<ConstantInt>(I.getArgOperand(1));
  Register Insert = S.getKGPURegForValue(I.getArgOperand(2));
  Register Base = S.getKGPURegForValue(I.getArgOperand(3));
  S.enforceGPR(Insert, MVT::i32);
  S.enforceGPR(Base, MVT::i32);

  Register New, Old;
  constexpr uint64_t InvertedMask = Mod::Default | Mod::Neg1;
  if (WidthArg && OffsetArg) {
    int Width = WidthArg->getZExtValue() & 31;
    int Offset = OffsetArg->getZExtValue() & 31;
    uint32_t Mask = ((1u << Width) - 1) << Offset;
    if (Offset)
      Insert = S.emit(KGPU::ISHLri, Full, {Insert, Offset}, Mod::Default);
    bool Fits = isUInt<AluImmBits>(Mask);
    SrcOpd M =
        Fits ? SrcOpd(int(Mask)) : SrcOpd(S.KGPUFastEmit_i(MVT::i32, Mask));
    unsigned And = Fits ? KGPU::ANDri : KGPU::ANDrr;
    New = S.emit(And, Full, {Insert, M}, Mod::Default);
    Old = S.emit(And, Full, {Base, M}, InvertedMask);
  } else {
    Register Width = S.getKGPURegForValue(I.getArgOperand(0));
    Register Offset = S.getKGPURegForValue(I.getArgOperand(1));
    S.enforceGPR(Offset, MVT::i32);
    Register Mask = S.emit(KGPU::MGENrr, Full, {Width, Offset}, Mod::Default);
    Offset = S.emit(KGPU::ANDri, Full, {Offset, 31}, Mod::Default);
    Insert = S.emit(KGPU::ISHLrr, Full, {Insert, Offset}, Mod::Default);
    New = S.emit(KGPU::ANDrr, Full, {Insert, Mask}, Mod::Default);
    Old = S.emit(KGPU::ANDrr, Full, {Base, Mask}, InvertedMask);
  }
  S.emit(KGPU::ORrr, S.getKGPURegForValue(&I), {New, Old}, Mod::Default);
  return true;
}

//===----------------------------------------------------------------------===//
// Counts
//===----------------------------------------------------------------------===//

bool llvm::KGPUHandleCtpopIntrinsic(KGPUFastISel &S, const CallInst &I,
                                    ResultFlags) {
  EVT VT = S.getLegalType(I.getType());
  uint64_t Mods = S.GetDefaultModsAndMakeUniform(I);
  Register Dst = S.getKGPURegForValue(&I);
  Register Src = S.getKGPURegForValue(I.getArgOperand(0));
  S.enforceGPR(Src, VT);
  if (VT == MVT::i8)
    Src = S.extendByte(Src, /*Signed=*/false);
  if (VT == MVT::i8 || VT == MVT::i16) {
    S.emit(KGPU::CBITSr, Dst, {Src}, Mods);
    return true;
  }
  // CBITS only counts 16 bits.
  KCLC_ASSERT(VT == MVT::i32 && "Unsupported type in ctpop");
  constexpr int Narrow = cvt(KGPU_DT_U32, KGPU_DT_U16);
  Register Low = S.emit(KGPU::CVTr, Half, {Src, Narrow}, Mods);
  Register Top = S.emit(KGPU::ISHRri, Full, {Src, 16}, Mod::Default);
  Register High = S.emit(KGPU::CVTr, Half, {Top, Narrow}, Mods);
  S.emit(KGPU::HUADDrr, Dst,
         {S.emit(KGPU::CBITSr, Half, {Low}, Mods),
          S.emit(KGPU::CBITSr, Half, {High}, Mods)},
         Mods | Mod::DestConvert);
  return true;
}

bool llvm::KGPUHandleCLZCTZIntrinsic(KGPUFastISel &S, const CallInst &I,
                                     ResultFlags) {
  unsigned ID = getCalledIntrinsic(&I);
  bool Trailing = ID == Intrinsic::ctz || ID == Intrinsic::kgpu_ctz;
  bool DefinedAtZero = ID == Intrinsic::clz || ID == Intrinsic::ctz;
  EVT VT = S.getLegalType(I.getType());
  KCLC_ASSERT(VT.isScalarInteger() && VT != MVT::i64);
  bool IsFull = VT == MVT::i32;
  uint64_t Mods = S.GetDefaultModsAndMakeUniform(I);
  Register Dst = S.getKGPURegForValue(&I);
  Register Src = S.getKGPURegForValue(I.getArgOperand(0));

  if (VT == MVT::i8 || VT == MVT::i1) {
    // Ones outside of the byte end the count of the 16-bit instruction.
    S.enforceGPR(Src, VT);
    if (Trailing) {
      Register Ones = S.KGPUFastEmit_i(MVT::i16, 0xFF00);
      Src = S.emit(KGPU::HORrr, Half, {Src, Ones}, Mods);
    } else {
      Src = S.emit(KGPU::HISHLri, Half, {Src, 8}, Mods);
      Src = S.emit(KGPU::HORri, Half, {Src, 0xFF}, Mods);
    }
  }
  unsigned Count = Trailing ? (IsFull ? KGPU::ICTZr : KGPU::HCTZr)
                            : (IsFull ? KGPU::ICLZr : KGPU::HCLZr);
  if (!DefinedAtZero) {
    S.emit(Count, Dst, {Src}, Mods);
    return true;
  }
  // The instruction returns -1 for 0.
  Register Raw = S.emit(Count, IsFull ? Full : Half, {Src}, Mods);
  int Width = IsFull ? 32 : VT == MVT::i16 ? 16 : 8;
  S.emit(IsFull ? KGPU::UMINri : KGPU::HUMINri, Dst, {Raw, Width},
         Mod::Default);
  return true;
}

//===----------------------------------------------------------------------===//
// Shift and mask, shift and merge
//===----------------------------------------------------------------------===//

namespace {
struct ALU3Opcodes {
  unsigned rrr, rri, irr, iri;
};
} // namespace

#define ALU3(OP)                                                               \
  ALU3Opcodes { KGPU::OP##rrr, KGPU::OP##rri, KGPU::OP##irr, KGPU::OP##iri }

static ALU3Opcodes getMergeOpcodes(unsigned ID, bool IsHalf) {
  switch (ID) {
  case Intrinsic::kgpu_andg:
    return IsHalf ? ALU3(ANDG16) : ALU3(ANDG32);
  case Intrinsic::kgpu_shlg:
    return IsHalf ? ALU3(SHLG16) : ALU3(SHLG32);
  case Intrinsic::kgpu_shlm:
    return IsHalf ? ALU3(SHLM16) : ALU3(SHLM32);
  case Intrinsic::kgpu_shrg:
    return IsHalf ? ALU3(SHRG16) : ALU3(SHRG32);
  default:
    return IsHalf ? ALU3(SHRM16) : ALU3(SHRM32);
  }
}

bool llvm::KGPUSelectShiftAndMaskMergeIntrinsic(KGPUFastISel &S,
                                                const CallInst &I,
                                                ResultFlags) {
  auto GetSource = [&](unsigned N) -> SrcOpd {
    auto *C = dyn_cast<ConstantInt>(I.getArgOperand(N));
    if (C && S.isIntImmLegal(C->getValue(), AluImmBits, /*Signed=*/false))
      return C->getZExtValue();
    return S.getKGPURegForValue(I.getArgOperand(N));
  };
  SrcOpd A = GetSource(0), C = GetSource(2);
  const unsigned ID = getCalledIntrinsic(&I);
  const EVT VT = S.getLegalType(I.getArgOperand(1)->getType());
  Register B = S.getKGPURegForValue(I.getArgOperand(1));
  S.enforceGPR(B, VT);
  // A right shift would move undefined upper bits into the byte.
  if (VT == MVT::i8 &&
      (ID == Intrinsic::kgpu_shrg || ID == Intrinsic::kgpu_shrm))
    B = S.extendByte(B, /*Signed=*/false);
  bool IsHalf = S.isHalfReg(B);
  ALU3Opcodes Opcodes = getMergeOpcodes(ID, IsHalf);
  bool AImm = A.get().isImm(), CImm = C.get().isImm();
  S.emit(AImm ? (CImm ? Opcodes.iri : Opcodes.irr)
              : (CImm ? Opcodes.rri : Opcodes.rrr),
         S.getKGPURegForValue(&I), {A, B, C},
         Mod::Default | (IsHalf ? 0 : Mod::Sat));
  return true;
}

bool llvm::KGPUSelectSHBIntrinsic(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags) {
  S.emit(KGPU::ISHB, S.getKGPURegForValue(&I),
         {S.getKGPURegForValue(I.getArgOperand(0)),
          S.getKGPURegForValue(I.getArgOperand(1)),
          getConstantArg(I, 2).getZExtValue()},
         Mod::Default);
  return true;
}

//===----------------------------------------------------------------------===//
// Halves of 64-bit integers
//===----------------------------------------------------------------------===//

bool llvm::KGPUSelectInt64Extrac(KGPUFastISel &S, const CallInst &I,
                                 ResultFlags) {
  bool High = getCalledIntrinsic(&I) == Intrinsic::kgpu_extract_hi;
  S.FastEmit_copy(S.getKGPURegForValue(&I),
                  S.getKGPURegForValue(I.getArgOperand(0)) + High);
  return true;
}

bool llvm::KGPUSelectInt64Compose(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags) {
  Register Dst = S.getKGPURegForValue(&I);
  for (unsigned N = 0; N != 2; ++N) {
    Register Src = S.getKGPURegForValue(I.getArgOperand(N));
    if (Src != Dst + N)
      S.FastEmit_copy(Dst + N, Src);
  }
  return true;
}
