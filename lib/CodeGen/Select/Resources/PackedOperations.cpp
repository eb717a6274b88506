//===- PackedOperations.cpp - Select operations on packed 16-bit values ---===//
//
// Selects two operations of the texture unit with packed operands, which are
// 16-bit values, two in each full register: the intersection of a ray with
// boxes, which only the Mk4 has, and the convolution of 2 x 2 texels. The
// intrinsics have these values in separate registers, so this packs them by
// shifts and ORs.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Resources/ResourceOperands.h"

using namespace llvm;

static const TargetRegisterClass *const Full = &KGPU::FullRCRegClass;

static void pack(KGPUFastISel &S, Register Dst, Register Low, Register High) {
  auto Widen = [&](Register Reg) {
    return S.emit(KGPU::CVTr, Full, {Reg, cvt(KGPU_DT_U16, KGPU_DT_U32)},
                  Mod::Default);
  };
  const Register Shifted =
      S.emit(KGPU::ISHLri, Full, {Widen(High), 16}, Mod::Default);
  S.emit(KGPU::ORrr, Dst, {Widen(Low), Shifted}, Mod::Default);
}

bool llvm::KGPUHandleRBIIntrinsic(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags Flags) {
  constexpr unsigned Components = 4;
  // Later generations use the same encoding for another instruction.
  if (getTargetFeatureFlag(KF_HAS_MK5_ISA))
    return KGPURefuseIntrinsic(S, I, Flags);
  KCLC_ASSERT(I.getType()->getScalarType()->isHalfTy() &&
              "RBI only allows half destination");
  Register Dst = S.getKGPURegForValue(&I);
  Register A = S.getKGPURegForValue(I.getArgOperand(1));
  Register B = S.getKGPURegForValue(I.getArgOperand(2));
  Register Third = S.getKGPURegForValue(I.getArgOperand(3));

  // Packs the components of both vectors in pairs; those of the second one are
  // the high halves.
  Register Packed = S.createResultRegs(Full, Components);
  for (unsigned N = 0; N != Components; ++N)
    pack(S, Packed + N, next(A, N), next(B, N));
  const unsigned Mask = S.obtainMaskForVectorInst(I);
  MachineInstrBuilder MIB = S.emit(KGPU::RBI);
  S.generateVectorDest(MIB, Components, Dst, Mask, /*KeepLeading=*/false);
  MIB.addReg(Third);
  for (unsigned N = 0; N != Components; ++N)
    MIB.addReg(Packed + N);
  MIB.addImm(KGPU::getLoweredSlot(*I.getArgOperand(0))).addImm(0).addImm(Mask);
  return true;
}

bool llvm::KGPUSelectConvIntrinsic(KGPUFastISel &S, const CallInst &I,
                                   ResultFlags) {
  constexpr unsigned Components = 4, Pairs = 3;
  const Register Coordinate = getVectorOperand(S, I.getArgOperand(2));
  const Register Offset = getVectorOperand(S, I.getArgOperand(3));
  const Register Weights = getVectorOperand(S, I.getArgOperand(4));
  const Register Packed = S.createResultRegs(Full, Pairs);
  pack(S, Packed, Offset, next(Offset, 1));
  pack(S, next(Packed, 1), Weights, next(Weights, 1));
  pack(S, next(Packed, 2), next(Weights, 2), next(Weights, 3));
  const Register IDs = S.createResultRegs(&KGPU::HalfRCRegClass, 2);
  S.emit(KGPU::HIMOVri, IDs, {KGPU::getLoweredSlot(*I.getArgOperand(0))},
         Mod::Default);
  S.emit(KGPU::HIMOVri, next(IDs, 1), {getConstantArg(I, 1).getZExtValue()},
         Mod::Default);
  const bool HasMode = !getConstantArg(I, 6).isZero();
  const uint64_t Mode =
      HasMode ? getConstantArg(I, 5).getZExtValue() & 3 : UINT32_MAX;

  const Register Dst = S.getKGPURegForValue(&I);
  MachineInstrBuilder MIB = S.emit(KGPU::CONVr);
  for (unsigned N = 0; N != Components; ++N)
    MIB.addDef(next(Dst, N));
  addPadded(MIB, Coordinate, 2, 2);
  addPadded(MIB, Packed, Pairs, Pairs);
  addPadded(MIB, IDs, 2, 2);
  MIB.addImm(Mode).addImm(0).addImm(Mod::AllComponents);
  return true;
}
