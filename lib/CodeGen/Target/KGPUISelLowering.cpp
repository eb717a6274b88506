//===- KGPUISelLowering.cpp - Legal types and calling conventions ---------===//

#include "CodeGen/Target/KGPUISelLowering.h"
#include "CodeGen/Target/Instr/ALUImmediates.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/Registers/RegisterBudget.h"

using namespace llvm;

#include "KGPU-callingconv.inc"

// Doesn't call computeRegisterProperties(), which is slow: the selector splits
// values of illegal types by itself, and needs no type actions.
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

void KGPUTargetLowering::enableSelectionDAG(const TargetRegisterInfo &TRI,
                                            FastISelFactory New) {
  // SelectionDAGISel only needs one register for each value. The selector
  // replaces it.
  for (MVT VT : MVT::all_valuetypes())
    if ((VT.isInteger() || VT.isFloatingPoint()) && !VT.isScalableVector() &&
        !isTypeLegal(VT))
      addRegisterClass(VT, &KGPU::FullRCRegClass);
  computeRegisterProperties(&TRI);
  Factory = New;
}

/// Whether full and half registers share their storage in \p MF. All functions
/// of a module need the same convention, so the first query decides on the
/// register file for the whole module.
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
