//===- Images.cpp - Reads of images ---------------------------------------===//

#include "CodeGen/Select/Intrinsics/Handlers.h"

using namespace llvm;

static const TargetRegisterClass *const Full = &KGPU::FullRCRegClass;

uint64_t llvm::getIDforImg(const Value *V) {
  if (isa<ConstantPointerNull>(V))
    return 0;
  KCLC_ASSERT(Operator::getOpcode(V) == Instruction::IntToPtr &&
              "Unexpected pattern while lowring image read");
  auto *ID = dyn_cast<ConstantInt>(cast<User>(V)->getOperand(0));
  KCLC_ASSERT(ID && "Unexpected pattern while lowring image read");
  return ID->getZExtValue();
}

bool llvm::KGPUHandleRBIIntrinsic(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags) {
  constexpr unsigned Components = 4;
  KCLC_ASSERT(I.getType()->getScalarType()->isHalfTy() &&
              "RBI only allows half destination");
  Register Dst = S.getKGPURegForValue(&I);
  Register A = S.getKGPURegForValue(I.getArgOperand(1));
  Register B = S.getKGPURegForValue(I.getArgOperand(2));
  Register Third = S.getKGPURegForValue(I.getArgOperand(3));

  // One half of each vector shares a register, the second one on top.
  Register Packed = S.createResultRegs(Full, Components);
  auto Widen = [&](Register Reg) {
    return S.emit(KGPU::CVTr, Full, {Reg, cvt(KGPU_DT_U16, KGPU_DT_U32)},
                  Mod::Default);
  };
  for (unsigned N = 0; N != Components; ++N) {
    Register High =
        S.emit(KGPU::ISHLri, Full, {Widen(next(B, N)), 16}, Mod::Default);
    S.emit(KGPU::ORrr, Packed + N, {Widen(next(A, N)), High}, Mod::Default);
  }
  MachineInstrBuilder MIB = S.emit(KGPU::RBI);
  for (unsigned N = 0; N != Components; ++N)
    MIB.addDef(Dst + N);
  MIB.addReg(Third);
  for (unsigned N = 0; N != Components; ++N)
    MIB.addReg(Packed + N);
  MIB.addImm(getIDforImg(I.getArgOperand(0)))
      .addImm(0)
      .addImm(S.obtainMaskForVectorInst(I));
  return true;
}
