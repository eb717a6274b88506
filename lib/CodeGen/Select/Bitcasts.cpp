//===- Bitcasts.cpp - Select copies and bitcasts --------------------------===//
//
// A bitcast preserves all bits, but may have to distribute them over a
// different number of registers: each component has its own register, even if
// it has only 8 or 16 bits, and two if it has 64.
//
// Also has functions that copy registers, for example from constant registers
// to general registers for operands that can't read constants.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/KGPUFastISel.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Support/Recovery.h"

using namespace llvm;

//===----------------------------------------------------------------------===//
// Copies
//===----------------------------------------------------------------------===//

void KGPUFastISel::emitMove(Register Dst, Register Src) {
  const TargetRegisterClass *DstRC = getRegClassFor(Dst);
  bool IsFull =
      KGPURegisterInfo::isFullPrecisionRegisterClass(getRegClassFor(Src));
  if (DstRC == &KGPU::PredRCRegClass) {
    enforceGPR(Src, IsFull ? MVT::i32 : MVT::i16);
    emit(IsFull ? KGPU::ANDri : KGPU::HANDri, Dst, {Src, 1},
         Mod::Default | Mod::PredicateResult);
    return;
  }
  KCLC_ASSERT(KGPURegisterInfo::isFullPrecisionRegisterClass(DstRC) == IsFull &&
              "Copy between registers of different widths");
  emit(IsFull ? KGPU::FMOVrr : KGPU::HFMOVrr, Dst, {Src}, Mod::Default);
}

void KGPUFastISel::FastEmit_copy(Register Dst, Register Src) {
  auto InFixedGroup = [this](Register Reg) {
    return Reg.isVirtual() && KGPURI::getKind(MRI, Reg) == KGPURI::RegMustVec;
  };
  // Arguments and results of calls may be in reserved registers.
  auto IsReserved = [this](Register Reg) {
    return Reg.isPhysical() &&
           KGPURegisterInfo::isTempRegisterClass(getRegClassFor(Reg)) &&
           GpuTM.getRegisterInfo()->getReservedRegs(*MF).test(Reg);
  };
  // The coalescer would merge both registers of a COPY, which would break up a
  // vector, and it can't handle predicates.
  if (getRegClassFor(Dst) == &KGPU::PredRCRegClass || InFixedGroup(Dst) ||
      InFixedGroup(Src) || IsReserved(Dst) || IsReserved(Src))
    emitMove(Dst, Src);
  else
    emit(TargetOpcode::COPY).addDef(Dst).addReg(Src);
}

void KGPUFastISel::copyRegs(Register Dst, Register Src, unsigned Count) {
  for (unsigned I = 0; I != Count; ++I)
    FastEmit_copy(Dst + I, Src + I);
}

void KGPUFastISel::createUndefined(Register First, unsigned Count) {
  const int Move = isHalfReg(First) ? KGPU::HIMOVri : KGPU::IMOVri;
  for (unsigned I = 0; I != Count; ++I)
    emit(KGPU::CREATE_REGi, First + I, {0, Move}, Mod::Default);
}

void KGPUFastISel::enforceVectorGPR(Register &Reg, EVT VT) {
  unsigned Count = getNumElementsForVT(VT);
  bool IsGrouped = Reg.isVirtual() && isGrouped(Reg) &&
                   KGPURI::getVectorHint(MRI, Reg).NumFollowing + 1 >= Count;
  enforceGPR(Reg, VT, /*Force=*/Count > 1 && !IsGrouped);
}

void KGPUFastISel::enforceGPRFor64bitVal(Register &Reg, bool IsPair) {
  if (IsPair && !isConstReg(Reg))
    return;
  Register Pair =
      createResultRegs(&KGPU::FullRCRegClass, 2, KGPURI::RegMustVec);
  emit(TargetOpcode::COPY).addDef(Pair).addReg(Reg);
  if (IsPair)
    emit(TargetOpcode::COPY).addDef(Pair + 1).addReg(Reg + 1);
  else
    emit(KGPU::IMOVri, Pair + 1, {0}, Mod::Default);
  Reg = Pair;
}

//===----------------------------------------------------------------------===//
// Bitcasts
//===----------------------------------------------------------------------===//

/// Whether \p I only casts the global that a set-register intrinsic writes.
static bool isWrittenGlobal(const User &I) {
  if (!I.hasOneUse() || !isa<GlobalVariable>(I.getOperand(0)))
    return false;
  auto *Call = dyn_cast<CallInst>(I.user_back());
  unsigned ID = getCalledIntrinsic(Call);
  return (ID == Intrinsic::kgpu_global_iset_reg ||
          ID == Intrinsic::kgpu_global_fset_reg) &&
         Call->getArgOperand(0) == &I;
}

/// The type with the same registers whose elements have at most 32 bits.
static EVT splitInto32Bits(LLVMContext &Ctx, EVT VT) {
  if (VT.getScalarType() != MVT::i64)
    return VT;
  return EVT::getVectorVT(Ctx, MVT::i32, getNumElementsForVT(VT));
}

bool KGPUFastISel::KGPUSelectBitCast(const User &I) {
  if (isWrittenGlobal(I))
    return true;
  const Value *Op = I.getOperand(0);
  EVT DstVT = getLegalType(I.getType()), SrcVT = getLegalType(Op->getType());
  Register Src = getKGPURegForValue(Op);
  if (DstVT == MVT::v2i32 && (SrcVT == MVT::v2i32 || SrcVT == MVT::i64)) {
    UpdateValueMap(&I, Src, 2);
    return true;
  }
  Register Dst = getKGPURegForValue(&I, nullptr, Register(), true);
  if (!Src || !Dst)
    return false;
  KCLC_ASSERT(DstVT.getSizeInBits() == SrcVT.getSizeInBits() &&
              "Bitcast between different size types");

  if (!DstVT.isVector() && !SrcVT.isVector()) {
    selectScalarBitCast(I, Dst, Src);
    return true;
  }
  DstVT = splitInto32Bits(I.getContext(), DstVT);
  SrcVT = splitInto32Bits(I.getContext(), SrcVT);
  if (DstVT.getScalarSizeInBits() > SrcVT.getScalarSizeInBits())
    packElements(Dst, DstVT, Src, SrcVT);
  else if (DstVT.getScalarSizeInBits() < SrcVT.getScalarSizeInBits())
    unpackElements(Dst, DstVT, Src, SrcVT);
  else
    copyRegs(Dst, Src, getNumElementsForVT(DstVT));
  return true;
}

void KGPUFastISel::selectScalarBitCast(const User &I, Register Dst,
                                       Register Src) {
  unsigned Count = getNumRegsForValue(&I);
  if (isa<GetElementPtrInst>(I.getOperand(0)))
    Count = std::min(Count, getNumRegsForValue(I.getOperand(0)));
  if (getRegClassFor(Dst) == getRegClassFor(Src)) {
    copyRegs(Dst, Src, Count);
    return;
  }
  unsigned Opcode = getMovOpc(getLegalType(I.getType()));
  for (unsigned J = 0; J != Count; ++J)
    emit(Opcode, Dst + J, {next(Src, J)}, Mod::Default);
}

void KGPUFastISel::packElements(Register Dst, EVT DstVT, Register Src,
                                EVT SrcVT) {
  int D = DstVT.getScalarSizeInBits(), S = SrcVT.getScalarSizeInBits();
  unsigned NumSrc = SrcVT.getVectorNumElements();
  unsigned NumDst = DstVT.isVector() ? DstVT.getVectorNumElements() : 1;
  bool IsFull = D == 32;
  const TargetRegisterClass *RC = getRegClassFor(DstVT.getScalarType());

  auto Piece = [&](Register Reg, int Position) {
    Register T = IsFull
                     ? emit(KGPU::CVTr, RC,
                            {Reg, cvt(KGPU_DT_U16, KGPU_DT_U32)}, Mod::Default)
                     : emit(KGPU::HIMOVrr, RC, {Reg}, Mod::Default);
    unsigned Shl = IsFull ? KGPU::ISHLri : KGPU::HISHLri;
    if (S == 16)
      return Position ? emit(Shl, RC, {T, Position}, Mod::Default) : T;
    // The upper bits of a byte's register are undefined: shifts them out.
    T = emit(Shl, RC, {T, D - 8}, Mod::Default);
    return Position == D - 8 ? T
                             : emit(IsFull ? KGPU::ISHRri : KGPU::HISHRri, RC,
                                    {T, D - 8 - Position}, Mod::Default);
  };

  for (unsigned J = 0, Next = 0; J != NumDst; ++J) {
    Register Packed;
    for (int Position = 0; Position < D && Next < NumSrc;
         Position += S, ++Next) {
      Register P = Piece(Src + Next, Position);
      Packed = Packed ? emit(IsFull ? KGPU::ORrr : KGPU::HORrr, RC, {Packed, P},
                             Mod::Default)
                      : P;
    }
    FastEmit_copy(Dst + J, Packed);
  }
}

void KGPUFastISel::unpackElements(Register Dst, EVT DstVT, Register Src,
                                  EVT SrcVT) {
  int D = DstVT.getScalarSizeInBits(), S = SrcVT.getScalarSizeInBits();
  unsigned NumDst = DstVT.getVectorNumElements();
  const TargetRegisterClass *RC = getRegClassFor(SrcVT.getScalarType());
  bool IsFull = S == 32;

  for (unsigned J = 0; J != NumDst; ++J) {
    Register Reg = Src + J * D / S;
    if (int Position = J * D % S)
      Reg = emit(IsFull ? KGPU::ISHRri : KGPU::HISHRri, RC, {Reg, Position},
                 Mod::Default);
    if (IsFull)
      emit(KGPU::CVTr, Dst + J, {Reg, cvt(KGPU_DT_U32, KGPU_DT_U16)},
           Mod::Default);
    else
      emit(KGPU::HIMOVrr, Dst + J, {Reg}, Mod::Default);
  }
}
