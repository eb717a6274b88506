//===- KGPUISelLowering.cpp - Which types and constants are native --------===//

#include "CodeGen/Target/KGPUISelLowering.h"
#include "CodeGen/Target/Instr/EmbeddedNumbers.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/Registers/RegisterBudget.h"

using namespace llvm;

#include "KGPU-callingconv.inc"

// Selection splits values of other types by rules of its own, so nobody needs
// those that LLVM would derive from the classes, which takes long.
KGPUTargetLowering::KGPUTargetLowering(const TargetMachine &TM)
    : TargetLowering(TM) {
  setBooleanContents(ZeroOrOneBooleanContent);
  setSchedulingPreference(Sched::RegPressure);
  addRegisterClass(MVT::i32, &KGPU::FullRCRegClass);
  addRegisterClass(MVT::f32, &KGPU::FullRCRegClass);
  addRegisterClass(MVT::i1, &KGPU::HalfRCRegClass);
  addRegisterClass(MVT::f16, &KGPU::HalfRCRegClass);
  addRegisterClass(MVT::i16, &KGPU::HalfRCRegClass);
  addRegisterClass(MVT::i8, &KGPU::ByteRCRegClass);
}

void KGPUTargetLowering::offerInstructions(const TargetRegisterInfo &TRI,
                                           FastISelFactory New) {
  // One register stands for a value of any type: the selector has its own.
  for (MVT VT : MVT::all_valuetypes())
    if ((VT.isInteger() || VT.isFloatingPoint()) && !VT.isScalableVector() &&
        !isTypeLegal(VT))
      addRegisterClass(VT, &KGPU::FullRCRegClass);
  computeRegisterProperties(&TRI);
  Factory = New;
}

/// All functions of a module have to agree on a convention, so the first one
/// that asks decides about the register file.
static bool hasSinglePool(const MachineFunction &MF) {
  return KGPU::tryEnableSinglePool(KGPUTargetMachine::get(MF),
                                   *MF.getFunction().getParent());
}

CCAssignFn *
KGPUTargetLowering::CCAssignFnForCall(const MachineFunction &MF) const {
  if (MF.getTarget().Options.EnableIPRA)
    return CC_IPRA_KGPU;
  return hasSinglePool(MF) ? CC_SinglePool_KGPU : CC_KGPU;
}

CCAssignFn *
KGPUTargetLowering::CCAssignFnForReturn(const MachineFunction &MF) const {
  return hasSinglePool(MF) ? RetCC_SinglePool_KGPU : RetCC_KGPU;
}

bool KGPUTargetLowering::isFPImmLegal(const APFloat &Value, EVT, bool) const {
  return KGPU::getNamedConstant(Value).hasValue();
}

TargetLowering::ConstraintType
KGPUTargetLowering::getConstraintType(StringRef Constraint) const {
  return Constraint == "f" || Constraint == "r"
             ? C_RegisterClass
             : TargetLowering::getConstraintType(Constraint);
}
