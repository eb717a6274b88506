//===- PixelCoordinates.cpp - Select barycentric coordinates --------------===//
//
// Selects the computation of barycentric coordinates beside the centre of a
// pixel, for shaders that interpolate an input there. The coordinates are
// linear functions of x and y, so the coordinate at an offset is
//
//   i(centre) + di/dx * offset.x + di/dy * offset.y
//
// One intrinsic computes the derivatives, another one this sum. In perspective,
// the coordinates are only linear if they are divided by w, and the result is
// multiplied by w.
//
// Also selects the query `rgetpos`.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Resources/ResourceOperands.h"

using namespace llvm;

static const TargetRegisterClass *const Full = &KGPU::FullRCRegClass;

bool llvm::KGPUSelectGetPosIntrinsic(KGPUFastISel &S, const CallInst &I,
                                     ResultFlags) {
  Register Src = S.getKGPURegForValue(I.getArgOperand(0));
  S.enforceGPR(Src, MVT::i32);
  const Register Dst = S.getKGPURegForValue(&I);
  MachineInstrBuilder MIB = S.emit(KGPU::RGETPOS);
  for (unsigned N = 0; N != 4; ++N)
    MIB.addDef(next(Dst, N));
  MIB.addReg(Src).addImm(Mod::AllComponents);
  return true;
}

/// Copies \p Sources to consecutive registers.
static Register copyToVector(KGPUFastISel &S, ArrayRef<Register> Sources) {
  const Register First =
      S.createResultRegs(Full, Sources.size(), KGPURI::RegMustVec);
  for (unsigned N = 0; N != Sources.size(); ++N)
    S.FastEmit_copy(next(First, N), Sources[N]);
  return First;
}

static Register emitDerivative(KGPUFastISel &S, bool ByX, Register Src,
                               unsigned Count) {
  const Register Dst = S.createResultRegs(Full, Count, KGPURI::RegMustVec);
  const bool Is3D = Count == 3;
  MachineInstrBuilder MIB = S.emit(Is3D ? (ByX ? KGPU::FDSX3D : KGPU::FDSY3D)
                                        : (ByX ? KGPU::FDSX2D : KGPU::FDSY2D));
  for (unsigned N = 0; N != Count; ++N)
    MIB.addDef(next(Dst, N));
  for (unsigned N = 0; N != Count; ++N)
    MIB.addReg(next(Src, N));
  uint64_t Attributes = 0;
  (Is3D ? SamplerAttrs::Is3D : SamplerAttrs::Is2D).set(Attributes, 1);
  MIB.addImm(Attributes).addImm(Mod::WriteMask.of((1u << Count) - 1));
  return Dst;
}

/// In perspective, the results are the derivatives of i/w, j/w and 1/w by x,
/// those by y, and the three values themselves. Else they are the derivatives
/// of i and j, with 0 for all other results.
bool llvm::KGPUHandleSetupBaryDerivatives(KGPUFastISel &S, const CallInst &I,
                                          ResultFlags) {
  const Register W = S.getKGPURegForValue(I.getArgOperand(0)),
                 X = S.getKGPURegForValue(I.getArgOperand(1)),
                 Y = S.getKGPURegForValue(I.getArgOperand(2)),
                 Dst = S.getKGPURegForValue(&I);
  if (!getConstantArg(I, 3).isZero()) {
    const Register Inverse = S.emit(KGPU::FRCPr, Full, {W}, Mod::Default);
    const Register Linear = copyToVector(
        S, {S.emit(KGPU::FMULrr, Full, {X, Inverse}, Mod::Default),
            S.emit(KGPU::FMULrr, Full, {Y, Inverse}, Mod::Default), Inverse});
    S.copyRegs(Dst, emitDerivative(S, /*ByX=*/true, Linear, 3), 3);
    S.copyRegs(next(Dst, 3), emitDerivative(S, /*ByX=*/false, Linear, 3), 3);
    S.copyRegs(next(Dst, 6), Linear, 3);
    return true;
  }
  const Register Linear = copyToVector(S, {X, Y});
  S.copyRegs(Dst, emitDerivative(S, /*ByX=*/true, Linear, 2), 2);
  S.copyRegs(next(Dst, 3), emitDerivative(S, /*ByX=*/false, Linear, 2), 2);
  for (unsigned N : {2, 5, 6, 7, 8})
    S.emit(KGPU::IMOVri, next(Dst, N), {0}, Mod::Default);
  return true;
}

/// Arguments: the derivatives of i, j and 1/w by x, those by y, the offsets in
/// x and y, then i, j and 1/w at the centre.
bool llvm::KGPUHandleCalcOffsetBaryCoords(KGPUFastISel &S, const CallInst &I,
                                          ResultFlags) {
  auto Arg = [&](unsigned N) {
    Register Reg = S.getKGPURegForValue(I.getArgOperand(N));
    S.enforceGPR(Reg, MVT::f32);
    return Reg;
  };
  const Register X = Arg(6), Y = Arg(7);
  auto Evaluate = [&](unsigned N) {
    const Register Sum =
        S.emit(KGPU::FMAD32rrr, Full, {Arg(N), X, Arg(8 + N)}, Mod::Default);
    return S.emit(KGPU::FMAD32rrr, Full, {Arg(3 + N), Y, Sum}, Mod::Default);
  };
  const Register Dst = S.getKGPURegForValue(&I);
  const Register At[2] = {Evaluate(0), Evaluate(1)};
  const bool IsPerspective = !getConstantArg(I, 11).isZero();
  const Register W =
      IsPerspective ? S.emit(KGPU::FRCPr, Full, {Evaluate(2)}, Mod::Default)
                    : Register();
  for (unsigned N = 0; N != 2; ++N)
    if (IsPerspective)
      S.emit(KGPU::FMULrr, next(Dst, N), {At[N], W}, Mod::Default);
    else
      S.FastEmit_copy(next(Dst, N), At[N]);
  return true;
}
