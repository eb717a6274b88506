//===- ValueTypes.cpp - Legal value types and their register classes ------===//
//
// Widths of integers are rounded up to 8, 16, 32 or 64 bits; i1 is legal, too.
// The class of a register depends on the width of its component: full registers
// hold 32 bits, half registers at most 16 bits, and a 64-bit integer takes two
// full registers. Types without a register class, such as double, are reported
// as an error, and so are vectors that need too many registers.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/KGPUFastISel.h"
#include "Support/Recovery.h"

using namespace llvm;

EVT KGPUFastISel::promoteToLegalType(EVT VT) const {
  if (VT.isSimple() || !VT.isInteger())
    return VT;
  unsigned Bits = VT.getScalarSizeInBits();
  if (Bits >= 8 && isPowerOf2_32(Bits))
    return VT;
  LLVMContext &Ctx = FuncInfo.Fn->getContext();
  EVT Element =
      EVT::getIntegerVT(Ctx, std::max<unsigned>(8, PowerOf2Ceil(Bits)));
  return VT.isVector()
             ? EVT::getVectorVT(Ctx, Element, VT.getVectorNumElements())
             : Element;
}

[[noreturn]] static void refuseType(Type &Ty) {
  std::string Name;
  raw_string_ostream(Name) << Ty;
  Ty.getContext().emitError("The GPU has no values of type '" + Name + "'");
  KCLC_UNREACHABLE("A value has no registers");
}

EVT KGPUFastISel::getLegalType(Type *Ty) const {
  EVT VT = promoteToLegalType(TLI.getValueType(DL, Ty, /*AllowUnknown=*/true));
  if (Ty->isStructTy())
    return VT;
  EVT Element = VT.getScalarType();
  switch (Element.isSimple() ? Element.getSimpleVT().SimpleTy : MVT::Other) {
  case MVT::i1:
  case MVT::i8:
  case MVT::i16:
  case MVT::i32:
  case MVT::i64:
  case MVT::f16:
  case MVT::f32:
    break;
  default:
    refuseType(*Ty);
  }
  if (getNumElementsForVT(VT) > 64)
    refuseType(*Ty);
  return VT;
}

const TargetRegisterClass *KGPUFastISel::getRegClassFor(EVT VT) const {
  KCLC_ASSERT(!VT.isVector() &&
              "No register class available only for scalar types!");
  VT = promoteToLegalType(VT);
  if (VT == MVT::i64)
    return &KGPU::FullRCRegClass;
  return VT.isSimple() && TLI.isTypeLegal(VT)
             ? TLI.getRegClassFor(VT.getSimpleVT())
             : nullptr;
}

const TargetRegisterClass *KGPUFastISel::getRegClassFor(Type *Ty) const {
  return getRegClassFor(TLI.getValueType(DL, Ty));
}

const TargetRegisterClass *KGPUFastISel::getRegClassFor(Register Reg) const {
  return Reg.isPhysical() ? KGPURegisterInfo::getPhysRegClass(Reg)
                          : MRI.getRegClass(Reg);
}

bool KGPUFastISel::isConstReg(Register Reg) const {
  return KGPURegisterInfo::isConstRegisterClass(getRegClassFor(Reg));
}

bool KGPUFastISel::isHalfReg(Register Reg) const {
  const TargetRegisterClass *RC = getRegClassFor(Reg);
  return RC == &KGPU::HalfRCRegClass || RC == &KGPU::HalfCCRegClass;
}

unsigned KGPUFastISel::getMaskForVT(EVT VT) const {
  VT = promoteToLegalType(VT);
  unsigned N = VT.isVector() ? VT.getVectorNumElements() : 1;
  KCLC_ASSERT((N == 1 || N == 2 || N == 4) && "Unsupported type");
  return (1u << N) - 1;
}

unsigned KGPUFastISel::obtainMaskForVectorInst(const Instruction &I) const {
  auto *VT = dyn_cast<FixedVectorType>(I.getType());
  unsigned Full = VT ? (1u << VT->getNumElements()) - 1 : 1;
  unsigned Used = 0;
  for (const User *U : I.users()) {
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    auto *Index =
        Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
    if (!Index)
      return Full;
    if (!Extract->use_empty())
      Used |= 1u << Index->getZExtValue();
  }
  return Used;
}

Register KGPUFastISel::getRegsForStruct(const Value *V) {
  Register First;
  for (Type *Field : cast<StructType>(V->getType())->elements()) {
    EVT VT = TLI.getValueType(DL, Field);
    Register Reg =
        createResultRegs(getRegClassFor(VT.getScalarType()),
                         getNumElementsForVT(VT), KGPURI::RegMustVec);
    if (!First)
      First = Reg;
  }
  return First;
}
