//===- Calls.cpp - Select function calls ----------------------------------===//
//
// Copies the arguments of a call to the registers and stack slots of its
// calling convention, and the result from its registers. Calls of intrinsics
// and inline assembly are passed on to Intrinsics/Dispatch.cpp and
// InlineAssembly.cpp.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Intrinsics/Handlers.h"
#include "llvm/CodeGen/CallingConvLower.h"

using namespace llvm;

bool KGPUFastISel::KGPUSelectCall(const CallInst &I, ResultFlags Flags) {
  if (I.isInlineAsm()) {
    selectInlineAssembly(I);
    return true;
  }
  if (getCalledIntrinsic(&I))
    return KGPUSelectIntrinsic(*this, I, Flags);
  const Function *Fn = I.getCalledFunction();
  KCLC_ASSERT(Fn && "Indirect calls are not supported");
  selectFunctionCall(I, *Fn);
  return true;
}

MCRegister KGPUFastISel::getReturnRegister(CallingConv::ID CC, Type *Ty) const {
  SmallVector<CCValAssign, 1> Locations;
  CCState State(CC, /*IsVarArg=*/false, *MF, Locations, Ty->getContext());
  State.AnalyzeCallResult(getBaseType(getLegalType(Ty)).getSimpleVT(),
                          GpuTLI.CCAssignFnForReturn(*MF));
  return Locations[0].getLocReg();
}

void KGPUFastISel::passArgument(Register Src, MVT VT, const CCValAssign &Loc) {
  if (Loc.isMemLoc()) {
    KGPUAddressMode AM;
    AM.Base = KGPU::HW_SP;
    AM.Offset = StackArgumentBase + Loc.getLocMemOffset();
    KGPUFastEmitStore(VT, Src, 1, AM);
  } else if (VT == MVT::i8) {
    enforceGPR(Src, VT);
    emit(KGPU::HANDri, Loc.getLocReg(), {Src, 0xFF}, Mod::Default);
  } else {
    FastEmit_copy(Loc.getLocReg(), Src);
  }
}

void KGPUFastISel::selectFunctionCall(const CallInst &I,
                                      const Function &Callee) {
  SmallVector<Register, 16> Regs;
  SmallVector<MVT, 16> Types;
  for (const Value *Arg : I.args()) {
    Register Reg = getKGPURegForValue(Arg);
    MVT VT = getBaseType(getLegalType(Arg->getType())).getSimpleVT();
    for (unsigned N = 0, E = getNumRegsForValue(Arg); N != E; ++N) {
      Regs.push_back(Reg + N);
      Types.push_back(VT);
    }
  }
  SmallVector<ISD::ArgFlagsTy, 16> Flags(Types.size());
  SmallVector<CCValAssign, 16> Locations;
  CCState State(I.getCallingConv(), /*IsVarArg=*/false, *MF, Locations,
                I.getContext());
  State.AnalyzeCallOperands(Types, Flags, GpuTLI.CCAssignFnForCall(*MF));

  unsigned StackSize = State.getNextStackOffset();
  if (StackSize)
    emit(KGPU::ADJCALLSTACKDOWN).addImm(StackSize).addImm(0);
  for (const CCValAssign &Loc : Locations)
    passArgument(Regs[Loc.getValNo()], Types[Loc.getValNo()], Loc);

  bool IsVoid = I.getType()->isVoidTy();
  unsigned NumResults = IsVoid ? 0 : getNumRegsForValue(&I);
  MCRegister Result = IsVoid
                          ? MCRegister()
                          : getReturnRegister(I.getCallingConv(), I.getType());
  MachineInstrBuilder MIB = emit(KGPU::CALL).addGlobalAddress(&Callee);
  for (unsigned N = 0; N != NumResults; ++N)
    MIB.addDef(Result + N);
  for (const CCValAssign &Loc : Locations)
    if (Loc.isRegLoc())
      MIB.addReg(Loc.getLocReg());
  MIB.addRegMask(GpuTM.getRegisterInfo()->getCallPreservedMask(Callee, GpuTM))
      .addImm(0);
  if (StackSize)
    emit(KGPU::ADJCALLSTACKUP).addImm(StackSize).addImm(0);
  if (NumResults)
    copyRegs(getKGPURegForValue(&I), Register(Result), NumResults);
}
