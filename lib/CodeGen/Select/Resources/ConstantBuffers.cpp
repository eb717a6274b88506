//===- ConstantBuffers.cpp - Select loads from constant buffers -----------===//
//
// A constant buffer of a shader has rows of four components. A load returns up
// to four components of one row.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Resources/ResourceOperands.h"
#include "IR/Metadata/Marks.h"

using namespace llvm;

bool llvm::KGPUSelectLDCIntrinsic(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags) {
  const unsigned Mask = S.obtainMaskForVectorInst(I);
  if (!Mask)
    return true;
  const bool HasBase = I.getModule()->getNamedMetadata("kgpu.bindless.cb") &&
                       !getConstantArg(I, KGPU::ldc::Base).isMinusOne();
  const bool IsBindless = HasBase || KGPU::getResourceAttributes(I) & 1;
  const ResourceSlot Slot(S, I.getArgOperandUse(KGPU::ldc::Slot));
  const MemoryOperand Row(S, I.getArgOperand(KGPU::ldc::Row));
  KCLC_ASSERT((IsBindless || Slot.isRegister() ||
               getConstantArg(I, KGPU::ldc::Slot).getZExtValue() <
                   getTargetFeatureValue(KV_MAX_CONST_BUFFER_SLOTS)) &&
              "src2(slot ID) exceeds maximum allowed index range");

  // The producer of the module marks uniform loads, which the scalar unit
  // executes once for the wave.
  const bool IsUniform = I.hasMetadata(KGPU::Mark::UniformLoad) &&
                         getTargetFeatureFlag(KF_ENABLE_UGPR_PROMOTE);
  static const unsigned Opcodes[2][2][2] = {
      {{KGPU::LDCAii, KGPU::LDCAir}, {KGPU::LDCAri, KGPU::LDCArr}},
      {{KGPU::LDCAUii, KGPU::LDCAUir}, {KGPU::LDCAUri, KGPU::LDCAUrr}}};
  // Unused leading components aren't loaded.
  const unsigned First = countTrailingZeros(Mask),
                 Count = Log2_32(Mask) + 1 - First;
  const Register Result = next(S.getKGPURegForValue(&I), First),
                 Dst = IsUniform ? S.createResultRegs(&KGPU::UGPRCRegClass,
                                                      Count, KGPURI::RegMustVec)
                                 : Result;
  MachineInstrBuilder MIB =
      S.emit(Opcodes[IsUniform][Row.isRegister()][Slot.isRegister()]);
  if (First && S.isGrouped(Dst) && !IsUniform)
    KGPURI::resetRegHint(S.MRI, next(Dst, -First), getVectorWidth(I));
  S.generateVectorDest(MIB, 4, Dst, (1u << Count) - 1, /*KeepLeading=*/true);
  MIB.addImm(First);
  Row.addTo(MIB);
  Slot.addTo(MIB);
  MIB.addImm(Count);
  addSlotMode(MIB, Slot, HasBase ? getResourceBase(I, KGPU::ldc::Base) : 0,
              IsBindless);
  MIB.addImm(S.CopyAndMakeUniform(I, 0));
  if (IsUniform)
    S.copyRegs(Result, Dst, Count);
  return true;
}
