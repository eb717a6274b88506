//===- MarkerCalls.cpp - Select markers and debug values ------------------===//
//
// Selects calls that describe the program to later passes, and become no
// machine code:
// - markers: where unrolled code begins and ends, and which registers contain
//   the address of the profile counters,
// - the values of variables for debuggers (DBG_VALUE).
//
// Also selects pseudo instructions that later passes expand: the sub-group
// size, which becomes a constant, and requests to clear all registers, or to
// write them to memory for debugging.
//
// Also reports an error for calls of intrinsics that aren't supported.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Select/Intrinsics/Handlers.h"
#include "IR/Intrinsics/IntrinsicOperands.h"

using namespace llvm;

bool llvm::KGPUSelectNothing(KGPUFastISel &, const CallInst &, ResultFlags) {
  return true;
}

/// The call whose argument is the address of the profile counters.
static const CallInst *findProfileBuffer(const Module &M) {
  for (const Function &F : M)
    if (KGPU::getIntrinsicID(F) == Intrinsic::kgpu_get_profile_buffer_base)
      for (const User *U : F.users())
        return cast<CallInst>(U);
  return nullptr;
}

void llvm::emitProfileBufferMarker(KGPUFastISel &S) {
  const CallInst *Call = findProfileBuffer(*S.FuncInfo.Fn->getParent());
  auto *Read = Call ? dyn_cast<CallInst>(Call->getArgOperand(0)) : nullptr;
  if (!Read || getCalledIntrinsic(Read) != Intrinsic::kgpu_global_iget_reg)
    return;
  // Not every function has the call, but all can read the uniform in its
  // argument.
  const Register Low =
      next(S.getRegForGlobalWithMetadata(*cast<GlobalVariable>(
               Read->getArgOperand(KGPU::global_iget_reg::Symbol)
                   ->stripPointerCasts())),
           getConstantArg(*Read, KGPU::global_iget_reg::Index).getZExtValue());
  S.emit(KGPU::PROFILE_BUFFER_BASE_PTR)
      .addReg(Low)
      .addReg(S.GpuTM.is64Bit() ? next(Low, 1) : Low)
      .addImm(0);
}

/// Returns the argument. emitProfileBufferMarker describes it to later passes.
bool llvm::KGPUHandleProfileBasePtr(KGPUFastISel &S, const CallInst &I,
                                    ResultFlags) {
  S.copyRegs(S.getKGPURegForValue(&I), S.getKGPURegForValue(I.getArgOperand(0)),
             S.getNumRegsForValue(&I));
  return true;
}

/// Reports intrinsics that no instruction is known for.
bool llvm::KGPURefuseIntrinsic(KGPUFastISel &S, const CallInst &I,
                               ResultFlags) {
  const Function &F = *I.getFunction();
  F.getContext().emitError("Function '" + F.getName() + "' calls '" +
                           I.getCalledFunction()->getName() +
                           "', which is not supported");
  if (!I.getType()->isVoidTy())
    S.createUndefined(S.getKGPURegForValue(&I), S.getNumRegsForValue(&I));
  return true;
}

/// The upper word of a 64-bit address is an implicit operand.
static void selectDump(KGPUFastISel &S, const CallInst &I) {
  Register Address = S.getKGPURegForValue(I.getArgOperand(0));
  const unsigned Count = S.getNumRegsForValue(I.getArgOperand(0));
  if (Count == 1) {
    S.emit(KGPU::DUMPALLGPRS).addReg(Address);
    return;
  }
  const Register Pair = S.createResultRegs(&KGPU::FullRCRegClass, Count);
  S.copyRegs(Pair, Address, Count);
  S.emit(KGPU::DUMPALLGPRS)
      .addReg(Pair)
      .addReg(next(Pair, 1), RegState::Implicit);
}

bool llvm::KGPUSelectMarker(KGPUFastISel &S, const CallInst &I, ResultFlags) {
  switch (getCalledIntrinsic(&I)) {
  case Intrinsic::kgpu_unroll_begin:
    S.emit(KGPU::UNROLL_BEGIN).addImm(0);
    return true;
  case Intrinsic::kgpu_unroll_fence:
    S.emit(KGPU::UNROLL_FENCE).addImm(0);
    return true;
  case Intrinsic::kgpu_unroll_end:
    S.emit(KGPU::UNROLL_END).addImm(0);
    return true;
  case Intrinsic::kgpu_resetAllGPRs:
    S.emit(KGPU::RESETGPR);
    return true;
  case Intrinsic::kgpu_dumpallgprs:
    selectDump(S, I);
    return true;
  default:
    return false;
  }
}

bool llvm::KGPUSelectSubgroupSize(KGPUFastISel &S, const CallInst &I,
                                  ResultFlags) {
  S.emit(KGPU::PSEUDO_SUBGROUP_WAVESIZE, S.getKGPURegForValue(&I), {0},
         Mod::Default);
  return true;
}

//===----------------------------------------------------------------------===//
// Debug information
//===----------------------------------------------------------------------===//

/// The operand of a DBG_VALUE for \p V: a constant or a register. That is 0 if
/// \p V is null or has no register.
static MachineOperand getDebugOperand(KGPUFastISel &S, const Value *V) {
  if (auto *C = dyn_cast_or_null<ConstantInt>(V))
    return C->getBitWidth() > 64 ? MachineOperand::CreateCImm(C)
                                 : MachineOperand::CreateImm(C->getZExtValue());
  if (auto *C = dyn_cast_or_null<ConstantFP>(V))
    return MachineOperand::CreateFPImm(C);
  Register Reg = V ? S.lookUpRegForValue(V) : Register();
  return MachineOperand::CreateReg(Reg, /*isDef=*/false, /*isImp=*/false,
                                   /*isKill=*/false, /*isDead=*/false,
                                   /*isUndef=*/false, /*isEarlyClobber=*/false,
                                   /*SubReg=*/0, /*isDebug=*/true);
}

bool llvm::KGPUSelectDebugValue(KGPUFastISel &S, const CallInst &I,
                                ResultFlags) {
  auto &Variable = cast<DbgVariableIntrinsic>(I);
  bool IsAddress = isa<DbgDeclareInst>(Variable);
  const Value *V = Variable.getNumVariableLocationOps() == 1
                       ? Variable.getVariableLocationOp(0)
                       : nullptr;
  MachineOperand Location = getDebugOperand(S, V);
  if (IsAddress && !(Location.isReg() && Location.getReg()))
    return true;
  MachineInstrBuilder MIB = S.emit(TargetOpcode::DBG_VALUE).add(Location);
  if (IsAddress)
    MIB.addImm(0);
  else
    MIB.addReg(0, RegState::Debug);
  MIB.addMetadata(Variable.getVariable()).addMetadata(Variable.getExpression());
  return true;
}
