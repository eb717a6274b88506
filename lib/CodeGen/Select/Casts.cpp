//===- Casts.cpp - Select casts between arithmetic types ------------------===//
//
// Selects extensions, truncations and conversions of integers and
// floating-point numbers. One conversion instruction, CVT, covers most pairs of
// types. The register of an 8-bit value has undefined upper bits, so that bytes
// are extended before they are used as a wider type.
//
// The extension of an i1 can be folded into its comparison. With
// `no-dcvt-folding=0`, conversions between half and single precision in shaders
// can be folded into the instruction that defines their operand, too. By
// default, ResultConversions.cpp does that later.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/KGPUFastISel.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Support/Recovery.h"

using namespace llvm;

static cl::opt<bool>
    NoDCvtFolding("no-dcvt-folding", cl::init(true),
                  cl::desc("No destination conversion folding"));

static const TargetRegisterClass *const Full = &KGPU::FullRCRegClass;
static const TargetRegisterClass *const Half = &KGPU::HalfRCRegClass;

static bool isFullClass(const TargetRegisterClass *RC) {
  return KGPURegisterInfo::isFullPrecisionRegisterClass(RC);
}

//===----------------------------------------------------------------------===//
// Integers
//===----------------------------------------------------------------------===//

Register KGPUFastISel::extendByte(Register Reg, bool Signed) {
  enforceGPR(Reg, MVT::i8);
  return Signed ? emit(KGPU::CVTr, Half, {Reg, cvt(KGPU_DT_S8_16, KGPU_DT_S16)},
                       Mod::Default)
                : emit(KGPU::HANDri, Half, {Reg, 0xFF}, Mod::Default);
}

void KGPUFastISel::BuildZeroExt(Register Dst, EVT DstVT, Register Src,
                                EVT SrcVT) {
  if (SrcVT == MVT::i8)
    Src = extendByte(Src, /*Signed=*/false);
  bool FromFull = isFullClass(getRegClassFor(Src));
  bool ToFull = isFullClass(getRegClassFor(Dst));
  if (FromFull == ToFull)
    emit(ToFull ? KGPU::IMOVrr : KGPU::HIMOVrr, Dst, {Src}, Mod::Default);
  else
    emit(KGPU::CVTr, Dst,
         {Src, ToFull ? cvt(KGPU_DT_U16, KGPU_DT_U32)
                      : cvt(KGPU_DT_S32, KGPU_DT_S16)},
         Mod::Default);
  if (DstVT == MVT::i64)
    emit(KGPU::IMOVri, Dst + 1, {0}, Mod::Default);
}

void KGPUFastISel::BuildSignExt(Register Dst, EVT DstVT, Register Src,
                                EVT SrcVT) {
  bool ToFull = isFullClass(getRegClassFor(Dst));
  if (SrcVT == MVT::i1) {
    // Sign-extends i1 as 0 - x.
    bool FromFull = isFullClass(getRegClassFor(Src));
    enforceGPR(Src, FromFull ? MVT::i32 : MVT::i16);
    if (FromFull == ToFull) {
      emit(ToFull ? KGPU::ISUBir : KGPU::HISUBir, Dst, {0, Src}, Mod::Default);
    } else {
      Register Wide = emit(FromFull ? KGPU::ISUBir : KGPU::HISUBir,
                           FromFull ? Full : Half, {0, Src}, Mod::Default);
      emit(KGPU::CVTr, Dst,
           {Wide, ToFull ? cvt(KGPU_DT_S16, KGPU_DT_S32)
                         : cvt(KGPU_DT_S32, KGPU_DT_S16)},
           Mod::Default);
    }
  } else if (SrcVT == MVT::i32) {
    emit(KGPU::IMOVrr, Dst, {Src}, Mod::Default);
  } else {
    if (SrcVT == MVT::i8)
      Src = extendByte(Src, /*Signed=*/true);
    if (ToFull)
      emit(KGPU::CVTr, Dst, {Src, cvt(KGPU_DT_S16, KGPU_DT_S32)}, Mod::Default);
    else
      emit(KGPU::HIMOVrr, Dst, {Src}, Mod::Default);
  }
  if (DstVT == MVT::i64) {
    enforceGPR(Dst, MVT::i32);
    emit(KGPU::ASHRri, Dst + 1, {Dst, 31}, Mod::Default);
  }
}

void KGPUFastISel::BuildTrunc(Register Dst, EVT DstVT, Register Src,
                              uint64_t Mods) {
  bool FromFull = isFullClass(getRegClassFor(Src));
  const TargetRegisterClass *DstRC = getRegClassFor(Dst);
  if (DstVT == MVT::i1) {
    if (DstRC == &KGPU::PredRCRegClass) {
      emitMove(Dst, Src);
      return;
    }
    enforceGPR(Src, FromFull ? MVT::i32 : MVT::i16);
    if (FromFull)
      Src = emit(KGPU::CVTr, Half, {Src, cvt(KGPU_DT_S32, KGPU_DT_S16)},
                 Mod::Default);
    emit(KGPU::HANDri, Dst, {Src, 1}, Mods);
  } else if (FromFull == isFullClass(DstRC)) {
    emit(FromFull ? KGPU::IMOVrr : KGPU::HIMOVrr, Dst, {Src}, Mods);
  } else {
    emit(KGPU::CVTr, Dst, {Src, cvt(KGPU_DT_S32, KGPU_DT_S16)}, Mods);
  }
}

//===----------------------------------------------------------------------===//
// Floating point
//===----------------------------------------------------------------------===//

void KGPUFastISel::BuildFPTrunc(const Instruction &I, Register Dst,
                                Register Src) {
  uint64_t Mods = GetDefaultModsAndMakeUniform(I);
  // OpenCL rounds to nearest even unless a program specifies another mode.
  if (Program.isKernel())
    Mods |= Mod::RoundEven;
  emit(KGPU::CVTr, Dst, {Src, cvt(KGPU_DT_F32, KGPU_DT_F16)}, Mods);
}

/// Folds the extension of an i1 into the comparison that defines it, which can
/// write 1 or -1. Its result is as wide as its operands.
bool KGPUFastISel::selectExtendedCompare(const Instruction &I) {
  auto *Compare = dyn_cast<CmpInst>(I.getOperand(0));
  if (!Compare || I.getType()->isVectorTy() ||
      Compare->getParent() != I.getParent())
    return false;
  const Value *A = Compare->getOperand(0), *B = Compare->getOperand(1);
  EVT VT = getLegalType(A->getType());
  Register Dst = getKGPURegForValue(&I);
  // Pointers may have 64 bits.
  if (VT == MVT::i64 || getLegalType(I.getType()) == MVT::i64 ||
      getRegClassFor(VT) != getRegClassFor(Dst))
    return false;
  addLoweringCountAtUseSite(*Compare);
  KGPUFastEmitCompare(*Compare, Compare->getPredicate(), Dst, A, B,
                      /*AllOnes=*/isa<SExtInst>(I));
  return true;
}

bool KGPUFastISel::KGPUSelectCast(const Instruction &I, unsigned Opcode) {
  if (detectDConvtPatternAndSkipInstGen(I))
    return true;
  if (I.getOperand(0)->getType()->isIntegerTy(1) && selectExtendedCompare(I))
    return true;
  const Value *Op = I.getOperand(0);
  EVT DstVT = getLegalType(I.getType()).getScalarType();
  EVT SrcVT = getLegalType(Op->getType()).getScalarType();
  auto *VTy = dyn_cast<FixedVectorType>(I.getType());
  unsigned Count = VTy ? VTy->getNumElements() : 1;
  KCLC_ASSERT((Count == 1 || (DstVT != MVT::i64 && SrcVT != MVT::i64)) &&
              "Cast of vectors with 64-bit elements");
  Register Dst = getKGPURegForValue(&I), Src = getKGPURegForValue(Op);
  for (unsigned J = 0; J != Count; ++J, Dst = Dst + 1, Src = Src + 1) {
    if (SrcVT == DstVT) {
      copyRegs(Dst, Src, getNumElementsForVT(DstVT));
      continue;
    }
    switch (Opcode) {
    case Instruction::ZExt:
      BuildZeroExt(Dst, DstVT, Src, SrcVT);
      break;
    case Instruction::SExt:
      BuildSignExt(Dst, DstVT, Src, SrcVT);
      break;
    case Instruction::Trunc:
      BuildTrunc(Dst, DstVT, Src, GetDefaultModsAndMakeUniform(I));
      break;
    case Instruction::FPTrunc:
      KCLC_ASSERT(SrcVT == MVT::f32 && DstVT == MVT::f16);
      BuildFPTrunc(I, Dst, Src);
      break;
    case Instruction::FPExt:
      KCLC_ASSERT(SrcVT == MVT::f16 && DstVT == MVT::f32);
      emit(KGPU::CVTr, Dst, {Src, cvt(KGPU_DT_F16, KGPU_DT_F32)},
           GetDefaultModsAndMakeUniform(I));
      break;
    default:
      KCLC_UNREACHABLE("Unsupported cast");
    }
  }
  return true;
}

bool KGPUFastISel::KGPUSelectIToFP(const Instruction &I) {
  bool Signed = I.getOpcode() == Instruction::SIToFP;
  const Value *Op = I.getOperand(0);
  EVT DstVT = getLegalType(I.getType()), SrcVT = getLegalType(Op->getType());
  KCLC_ASSERT(!DstVT.isVector() && SrcVT != MVT::i64 &&
              "No register class available only for scalar types!");
  Register Src = getKGPURegForValue(Op);
  if (SrcVT == MVT::i8)
    Src = extendByte(Src, Signed);
  bool FromFull = isFullClass(getRegClassFor(Src));
  if (SrcVT == MVT::i1 && Signed) {
    Register Extended = createResultReg(FromFull ? Full : Half);
    BuildSignExt(Extended, FromFull ? MVT::i32 : MVT::i16, Src, SrcVT);
    Src = Extended;
  }
  KGPU_DATA_TYPE From = FromFull ? (Signed ? KGPU_DT_S32 : KGPU_DT_U32)
                                 : (Signed ? KGPU_DT_S16 : KGPU_DT_U16);
  emit(KGPU::CVTr, getKGPURegForValue(&I),
       {Src, cvt(From, DstVT == MVT::f16 ? KGPU_DT_F16 : KGPU_DT_F32)},
       GetDefaultModsAndMakeUniform(I) | Mod::RoundEven);
  return true;
}

bool KGPUFastISel::KGPUSelectFPToI(const Instruction &I) {
  bool Signed = I.getOpcode() == Instruction::FPToSI;
  EVT SrcVT = getLegalType(I.getOperand(0)->getType());
  EVT DstVT = getLegalType(I.getType());
  KCLC_ASSERT((SrcVT == MVT::f16 || SrcVT == MVT::f32) && DstVT != MVT::i64 &&
              "Unsupported conversion to integer");
  KGPU_DATA_TYPE To = DstVT == MVT::i32 ? (Signed ? KGPU_DT_S32 : KGPU_DT_U32)
                                        : (Signed ? KGPU_DT_S16 : KGPU_DT_U16);
  emit(KGPU::CVTr, getKGPURegForValue(&I),
       {getKGPURegForValue(I.getOperand(0)),
        cvt(SrcVT == MVT::f16 ? KGPU_DT_F16 : KGPU_DT_F32, To)},
       GetDefaultModsAndMakeUniform(I));
  return true;
}

//===----------------------------------------------------------------------===//
// Folding conversions into the instruction that defines their operand
//===----------------------------------------------------------------------===//

static bool isDConvtBitAvailable(const Instruction &Producer, bool IsExtend) {
  switch (Producer.getOpcode()) {
  case Instruction::FAdd:
  case Instruction::FSub:
  case Instruction::FMul:
  case Instruction::FDiv:
    return true;
  }
  switch (getCalledIntrinsic(&Producer)) {
  case Intrinsic::kgpu_imad:
  case Intrinsic::kgpu_mad:
  case Intrinsic::kgpu_umad:
    return true;
  case Intrinsic::kgpu_interp:
  case Intrinsic::kgpu_interpolate: {
    auto *Mode = dyn_cast<ConstantInt>(Producer.getOperand(0));
    return Mode && !Mode->isZero();
  }
  default:
    return !IsExtend && isElementaryFunction(getCalledIntrinsic(&Producer));
  }
}

bool KGPUFastISel::detectDConvtPatternAndSkipInstGen(const Instruction &Cast) {
  // Kernels round to nearest even, which a folded conversion may not do.
  if (NoDCvtFolding || Program.isKernel() ||
      (!isa<FPTruncInst>(Cast) && !isa<FPExtInst>(Cast)))
    return false;
  auto *Operand = dyn_cast<Instruction>(Cast.getOperand(0));
  if (!Operand || !getSingleUser(*Operand))
    return false;
  const Instruction *Producer = Operand;
  if (getCalledIntrinsic(Operand) == Intrinsic::kgpu_clamp) {
    auto *Clamped = dyn_cast<Instruction>(Operand->getOperand(0));
    if (Clamped && AllowClamp(*Clamped) && Clamped->hasOneUse())
      Producer = Clamped;
  }
  if (info(*Producer).DestConvert)
    return true;
  if (!isDConvtBitAvailable(*Producer, isa<FPExtInst>(Cast)))
    return false;
  UpdateValueMap(Operand, getKGPURegForValue(&Cast));
  info(*Producer).DestConvert = true;
  return true;
}
