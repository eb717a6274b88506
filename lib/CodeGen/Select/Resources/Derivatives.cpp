//===- Derivatives.cpp - Select derivatives between pixels ----------------===//
//
// Selects the derivatives of a value by x and y: its differences between
// adjacent pixels. Pixels are executed in quads, two by two, so that the
// texture unit can subtract the values of adjacent lanes, for up to three
// components at once. The result has 32 bits, and is converted for
// half-precision values.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Resources/ResourceOperands.h"

using namespace llvm;

namespace {
/// The opcodes of one derivative by the number of components.
struct DerivativeOpcodes {
  unsigned Intrinsic;
  unsigned Full[3], Half[3];
  bool IsFine; ///< Has an additional immediate.
};
} // namespace

#define FORMS(OP)                                                              \
  { KGPU::OP##1D, KGPU::OP##2D, KGPU::OP##3D }
static const DerivativeOpcodes Opcodes[] = {
    {Intrinsic::kgpu_dsx, FORMS(FDSX), FORMS(HFDSX), false},
    {Intrinsic::kgpu_dsy, FORMS(FDSY), FORMS(HFDSY), false},
    {Intrinsic::kgpu_dsxpp, FORMS(DSXPP), FORMS(DSXPP), true},
    {Intrinsic::kgpu_dsypp, FORMS(DSYPP), FORMS(DSYPP), true},
};
#undef FORMS

/// The consecutive registers of \p V. There are at least two, since the
/// derivative of a scalar also reads a second component.
static Register getSources(KGPUFastISel &S, const Value *V, unsigned Count) {
  if (Count > 1)
    return getVectorOperand(S, V);
  Register Reg = S.getKGPURegForValue(V);
  const TargetRegisterClass *RC =
      V->getType()->isHalfTy() ? &KGPU::HalfRCRegClass : &KGPU::FullRCRegClass;
  const Register Pair = S.createResultRegs(RC, 2, KGPURI::RegMustVec);
  S.FastEmit_copy(Pair, Reg);
  S.emit(V->getType()->isHalfTy() ? KGPU::HIMOVri : KGPU::IMOVri, next(Pair, 1),
         {0}, Mod::Default);
  return Pair;
}

static void addOperands(const MachineInstrBuilder &MIB, Register Dst,
                        Register Src, unsigned Count, bool IsFine) {
  for (unsigned N = 0; N != Count; ++N)
    MIB.addDef(next(Dst, N));
  for (unsigned N = 0; N != std::max(Count, 2u); ++N)
    MIB.addReg(next(Src, N));
  if (IsFine)
    MIB.addImm(0);
  uint64_t Attributes = 0;
  (Count == 3 ? SamplerAttrs::Is3D : SamplerAttrs::Is2D).set(Attributes, 1);
  MIB.addImm(Attributes);
}

bool llvm::KGPUHandleDSXDSYIntrinsic(KGPUFastISel &S, const CallInst &I,
                                     ResultFlags Flags) {
  const DerivativeOpcodes *Row =
      find_if(Opcodes, [&I](const DerivativeOpcodes &Candidate) {
        return Candidate.Intrinsic == getCalledIntrinsic(&I);
      });
  const unsigned Count = getVectorWidth(I);
  const bool IsHalf = I.getType()->getScalarType()->isHalfTy();
  const Register Src = getSources(S, I.getArgOperand(0), Count);
  const Register Dst = S.getKGPURegForValue(&I);
  const Register Wide =
      IsHalf ? S.createResultRegs(&KGPU::FullRCRegClass, Count) : Dst;
  // Four components need two instructions.
  const unsigned PerInstr = Count == 4 ? 2 : Count;
  for (unsigned N = 0; N != Count; N += PerInstr) {
    MachineInstrBuilder MIB =
        S.emit((IsHalf ? Row->Half : Row->Full)[PerInstr - 1]);
    addOperands(MIB, next(Wide, N), next(Src, N), PerInstr, Row->IsFine);
    MIB.addImm(Mod::WriteMask.of((1u << PerInstr) - 1) | Flags.getMods());
    if (Row->IsFine && !getTargetFeatureFlag(KF_SINGLE_DSPP))
      separateResults(MIB);
  }
  for (unsigned N = 0; IsHalf && N != Count; ++N)
    S.emit(KGPU::CVTr, next(Dst, N),
           {next(Wide, N), cvt(KGPU_DT_F32, KGPU_DT_F16)}, Mod::Default);
  return true;
}
