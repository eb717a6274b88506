//===- KGPUISelLowering.cpp - Which types and constants are native --------===//

#include "CodeGen/Target/KGPUISelLowering.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/Registers/RegisterBudget.h"

using namespace llvm;

#include "KGPU-callingconv.inc"

KGPUTargetLowering::KGPUTargetLowering(const TargetMachine &TM,
                                       const TargetRegisterInfo &TRI)
    : TargetLowering(TM) {
  setBooleanContents(ZeroOrOneBooleanContent);
  setSchedulingPreference(Sched::RegPressure);
  addRegisterClass(MVT::i32, &KGPU::FullRCRegClass);
  addRegisterClass(MVT::f32, &KGPU::FullRCRegClass);
  addRegisterClass(MVT::i1, &KGPU::HalfRCRegClass);
  addRegisterClass(MVT::f16, &KGPU::HalfRCRegClass);
  addRegisterClass(MVT::i16, &KGPU::HalfRCRegClass);
  addRegisterClass(MVT::i8, &KGPU::ByteRCRegClass);
  computeRegisterProperties(&TRI);
}

/// All functions of a module have to agree on a convention, so the first one
/// that asks decides about the register file.
static bool hasSinglePool(const MachineFunction &MF) {
  return KGPU::tryEnableSinglePool(KGPUTargetMachine::get(MF),
                                   *MF.getFunction().getParent());
}

CCAssignFn *
KGPUTargetLowering::CCAssignFnForCall(const MachineFunction &MF) const {
  if (KGPUTargetMachine::get(MF).CompileOpts.EnableIPRA)
    return CC_IPRA_KGPU;
  return hasSinglePool(MF) ? CC_SinglePool_KGPU : CC_KGPU;
}

CCAssignFn *
KGPUTargetLowering::CCAssignFnForReturn(const MachineFunction &MF) const {
  return hasSinglePool(MF) ? RetCC_SinglePool_KGPU : RetCC_KGPU;
}

bool KGPUTargetLowering::isFPImmLegal(const APFloat &Value, EVT VT,
                                      bool) const {
  uint64_t Bits = abs(Value).bitcastToAPInt().getZExtValue();
  if (VT == MVT::f32)
    switch (Bits) {
    case 0x00000000: // 0
    case 0x3E9A209B: // log10(2)
    case 0x3EA2F983: // 1 / pi
    case 0x3F000000: // 0.5
    case 0x3F317218: // ln(2)
    case 0x3F800000: // 1
    case 0x3FB8AA3B: // log2(e)
    case 0x40000000: // 2
    case 0x402DF854: // e
    case 0x40490FDB: // pi
    case 0x40549A78: // log2(10)
    case 0x40800000: // 4
      return true;
    }
  if (VT == MVT::f16)
    switch (Bits) {
    case 0x0000:
    case 0x34D1:
    case 0x3518:
    case 0x3800:
    case 0x398C:
    case 0x3C00:
    case 0x3DC4: // log2(e), rounded either way
    case 0x3DC5:
    case 0x4000:
    case 0x4170:
    case 0x4248:
    case 0x42A5:
    case 0x4400:
      return true;
    }
  return false;
}

TargetLowering::ConstraintType
KGPUTargetLowering::getConstraintType(StringRef Constraint) const {
  return Constraint == "f" || Constraint == "r"
             ? C_RegisterClass
             : TargetLowering::getConstraintType(Constraint);
}
