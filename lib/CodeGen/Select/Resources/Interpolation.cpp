//===- Interpolation.cpp - Select interpolation of pixel inputs -----------===//
//
// Selects reads of the inputs of a pixel shader. An input has a value at each
// vertex of a triangle; between the vertices, it is a linear function of the
// barycentric coordinates (i, j), a plane.
//
// At coordinates that the hardware provides, one instruction returns the value.
// If the shader computes the coordinates or the index of the input, another
// instruction loads the three coefficients of the plane, and two multiply-adds
// evaluate it. Flat inputs aren't interpolated: they have the value of one
// vertex.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Resources/ResourceOperands.h"
#include "IR/Intrinsics/IntrinsicOperands.h"

using namespace llvm;

/// Reads the value of the first vertex, without interpolation.
static void readFlat(KGPUFastISel &S, const CallInst &I, unsigned Slot) {
  const Register Dst = S.getKGPURegForValue(&I);
  if (!S.isHalfReg(Dst)) {
    S.emit(KGPU::FLATi, Dst, {int(Slot)}, Mod::Default);
    return;
  }
  const Register Wide =
      S.emit(KGPU::FLATi, &KGPU::FullRCRegClass, {int(Slot)}, Mod::Default);
  // Integers are passed as the bits of floats.
  const bool IsInteger =
      S.Program.isDX11() && isa_and_nonnull<BitCastInst>(getSingleUser(I));
  S.emit(KGPU::CVTr, Dst,
         {Wide, IsInteger ? cvt(KGPU_DT_S32, KGPU_DT_S16)
                          : cvt(KGPU_DT_F32, KGPU_DT_F16)},
         Mod::Default);
}

static void readInterpolated(KGPUFastISel &S, const CallInst &I, unsigned Slot,
                             const Value *Coordinates) {
  const Register At = getVectorOperand(S, Coordinates);
  const Register Dst = S.getKGPURegForValue(&I);
  const Register Wide =
      S.isHalfReg(Dst) ? S.createResultRegs(&KGPU::FullRCRegClass, 1) : Dst;
  S.emit(KGPU::BARYi, Wide, {int(Slot), At, next(At, 1)}, Mod::Default);
  if (Wide != Dst)
    S.emit(KGPU::CVTr, Dst, {Wide, cvt(KGPU_DT_F32, KGPU_DT_F16)},
           Mod::Default);
}

/// Loads the first \p Count of three coefficients: the value of the first
/// vertex, and the differences between the others and it.
static void loadPlane(KGPUFastISel &S, const Value *Slot, Register C,
                      unsigned Count) {
  constexpr unsigned Limit = 1 << 13;
  const auto *Constant = dyn_cast<ConstantInt>(Slot);
  const bool IsInWord = Constant && Constant->getValue().ult(Limit);
  Register Offset;
  if (!IsInWord) {
    Offset = S.getKGPURegForValue(Slot);
    S.enforceGPR(Offset, MVT::i32);
  }
  MachineInstrBuilder Load = S.emit(IsInWord ? KGPU::LDLVi : KGPU::LDLVm);
  addResults(Load, C, Count);
  if (IsInWord)
    Load.addImm(Constant->getZExtValue());
  else
    Load.addReg(Offset).addImm(0);
  Load.addImm(Count).addImm(0);
}

/// Evaluates the plane by ALU instructions, for other coordinates than the
/// hardware's, or for a variable slot.
static void evaluatePlane(KGPUFastISel &S, const CallInst &I, const Value *Slot,
                          Register X, Register Y) {
  const Register C =
      S.createResultRegs(&KGPU::FullRCRegClass, 3, KGPURI::RegMustVec);
  loadPlane(S, Slot, C, 3);
  const Register Sum = S.emit(KGPU::FMAD32rrr, &KGPU::FullRCRegClass,
                              {next(C, 1), X, C}, Mod::Default);
  S.emit(KGPU::FMAD32rrr, S.getKGPURegForValue(&I), {next(C, 2), Y, Sum},
         Mod::Default);
}

bool llvm::KGPUHandleNewInterpolateIntrinsic(KGPUFastISel &S, const CallInst &I,
                                             ResultFlags) {
  const Value *Slot = I.getArgOperand(1), *Coordinates = I.getArgOperand(3);
  if (getConstantArg(I, 0).isZero()) {
    readFlat(S, I, getConstantArg(I, 1).getZExtValue());
  } else if (isa<ConstantInt>(Slot) &&
             !I.getMetadata("origin_from_interpolateAt")) {
    readInterpolated(S, I, cast<ConstantInt>(Slot)->getZExtValue(),
                     Coordinates);
  } else {
    const Register At = getVectorOperand(S, Coordinates);
    evaluatePlane(S, I, Slot, At, next(At, 1));
  }
  return true;
}

/// The component that \p I reads of its first operand, a vector or an input.
static Optional<unsigned> getComponent(const Instruction &I) {
  const Value *Index = nullptr;
  if (const auto *Element = dyn_cast<ExtractElementInst>(&I))
    Index = Element->getIndexOperand();
  switch (getCalledIntrinsic(&I)) {
  case Intrinsic::kgpu_global_fget_reg:
  case Intrinsic::kgpu_global_iget_reg:
  case Intrinsic::kgpu_global_vec_get_reg:
    Index = I.getOperand(KGPU::global_iget_reg::Index);
  }
  if (const auto *Constant = dyn_cast_or_null<ConstantInt>(Index))
    return unsigned(Constant->getZExtValue());
  return isa<BitCastInst>(I) ? Optional<unsigned>(0) : None;
}

/// Records the slot of the input that contains \p V, which is in \p Slot.
static void recordSlot(KGPUFastISel &S, const Value *V, unsigned Slot) {
  while (const auto *I = dyn_cast<Instruction>(V)) {
    const Optional<unsigned> Component = getComponent(*I);
    if (!Component)
      return;
    Slot -= *Component;
    V = I->getOperand(0);
  }
  if (const auto *Input = dyn_cast<GlobalVariable>(V->stripPointerCasts()))
    S.GpuTM.Globals.setSlot(*Input, Slot);
}

/// The intrinsic of older drivers. They choose the slot of an input only here,
/// and find it in the input's record.
bool llvm::KGPUHandleInterpolateIntrinsic(KGPUFastISel &S, const CallInst &I,
                                          ResultFlags) {
  const unsigned Slot = getConstantArg(I, 2).getZExtValue();
  recordSlot(S, I.getArgOperand(1), Slot);
  if (getConstantArg(I, 0).isZero())
    readFlat(S, I, Slot);
  else
    readInterpolated(S, I, Slot, I.getArgOperand(4));
  return true;
}

bool llvm::KGPUHandleEvalPulled(KGPUFastISel &S, const CallInst &I,
                                ResultFlags) {
  Register X = S.getKGPURegForValue(I.getArgOperand(1)),
           Y = S.getKGPURegForValue(I.getArgOperand(2));
  S.enforceGPR(X, MVT::f32);
  S.enforceGPR(Y, MVT::f32);
  evaluatePlane(S, I, I.getArgOperand(0), X, Y);
  return true;
}

/// Returns the coefficients of the plane.
bool llvm::KGPUSelectLDLVIntrinsic(KGPUFastISel &S, const CallInst &I,
                                   ResultFlags) {
  const bool HasPrimitive = getCalledIntrinsic(&I) == Intrinsic::kgpu_ldlv;
  const unsigned Mask = S.obtainMaskForVectorInst(I);
  if (!Mask)
    return true;
  const Register Dst = S.getKGPURegForValue(&I);
  const unsigned Count = Mask == 1 ? 1 : 3;
  if (Count > 1)
    KGPURI::setRegHint(S.MRI, Dst, KGPURI::RegMustVec, Count);
  loadPlane(S, I.getArgOperand(HasPrimitive ? 1 : 0), Dst, Count);
  return true;
}
