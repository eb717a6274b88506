//===- ConstantBuffers.cpp - Loads from the constant buffers of shaders ---===//
//
// A buffer has rows of four components, of which one load gives up to four.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Resources/ResourceOperands.h"

using namespace llvm;

namespace {
/// A number that an instruction takes as an immediate as long as it is small.
struct SmallOrRegister {
  Register Reg; ///< 0 for an immediate
  unsigned Immediate = 0;
  bool IsUniform = true;

  SmallOrRegister(KGPUFastISel &S, const Value *V) {
    auto *Constant = dyn_cast<ConstantInt>(V);
    constexpr unsigned Limit = 256;
    if (Constant && Constant->getZExtValue() < Limit) {
      Immediate = Constant->getZExtValue();
      return;
    }
    IsUniform = Constant;
    Reg = S.getKGPURegForValue(V);
    S.enforceGPR(Reg, MVT::i32);
  }

  void addTo(MachineInstrBuilder &MIB) const {
    if (Reg)
      MIB.addReg(Reg);
    else
      MIB.addImm(Immediate);
  }
};
} // namespace

/// How the instruction finds its buffer.
static unsigned getSlotMode(const SmallOrRegister &Slot, bool IsBindless) {
  enum { Immediate = 0, Uniform = 1, Varying = 2, Bindless = 4 };
  const unsigned Mode = !Slot.Reg        ? Immediate
                        : Slot.IsUniform ? Uniform
                                         : Varying;
  return IsBindless ? Mode + Bindless : Mode;
}

bool llvm::KGPUSelectLDCIntrinsic(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags) {
  const unsigned Mask = S.obtainMaskForVectorInst(I);
  if (!Mask)
    return true;
  const bool HasBases =
      S.FuncInfo.Fn->getParent()->getNamedMetadata("kgpu.bindless.cb");
  const int64_t Base = HasBases ? getConstantArg(I, 1).getSExtValue() : -1;
  const bool IsBindless = Base != -1 || getConstantArg(I, 0).getZExtValue() & 1;
  const SmallOrRegister Slot(S, I.getArgOperand(2)), Row(S, I.getArgOperand(3));
  KCLC_ASSERT(
      (IsBindless || Slot.Reg ||
       Slot.Immediate < getTargetFeatureValue(KV_MAX_CONST_BUFFER_SLOTS)) &&
      "src2(slot ID) exceeds maximum allowed index range");

  static const unsigned Opcodes[2][2] = {{KGPU::LDCAii, KGPU::LDCAir},
                                         {KGPU::LDCAri, KGPU::LDCArr}};
  // Components in front of the first one that somebody reads stay out.
  const unsigned First = countTrailingZeros(Mask),
                 Count = Log2_32(Mask) + 1 - First;
  const Register Dst = next(S.getKGPURegForValue(&I), First);
  MachineInstrBuilder MIB = S.emit(Opcodes[bool(Row.Reg)][bool(Slot.Reg)]);
  if (First && S.isGrouped(Dst))
    KGPURI::resetRegHint(S.MRI, next(Dst, -First), getVectorWidth(I));
  S.generateVectorDest(MIB, 4, Dst, (1u << Count) - 1, /*KeepLeading=*/true);
  MIB.addImm(First);
  Row.addTo(MIB);
  Slot.addTo(MIB);
  MIB.addImm(Count)
      .addImm(Base == -1 ? 0 : Base)
      .addImm(getSlotMode(Slot, IsBindless))
      .addImm(S.CopyAndMakeUniform(I, 0));
  return true;
}
