//===- GlobalAddresses.cpp - Accesses that add an index to the address ----===//

#include "CodeGen/Select/Intrinsics/Handlers.h"
#include "llvm/Analysis/MemoryLocation.h"

using namespace llvm;

namespace {
struct Opcodes {
  unsigned Load, Store;
};
} // namespace

static Opcodes getOpcodes(const Type *T) {
  switch (T->getPrimitiveSizeInBits()) {
  case 8:
    return {KGPU::ULDGA8, KGPU::ISTGA8};
  case 16:
    return T->isHalfTy() ? Opcodes{KGPU::FLDGA16, KGPU::FSTGA16}
                         : Opcodes{KGPU::ULDGA16, KGPU::ISTGA16};
  case 32:
    return T->isFloatTy() ? Opcodes{KGPU::FLDGA32, KGPU::FSTGA32}
                          : Opcodes{KGPU::ULDGA32, KGPU::ISTGA32};
  default:
    KCLC_UNREACHABLE("Indexed access of another width");
  }
}

/// Adds the constant registers that hold the buffer's address.
static void addBase(KGPUFastISel &S, MachineInstrBuilder &MIB,
                    const Value *Base) {
  KGPU::ParmVal Parm;
  const auto *Buffer = dyn_cast<Argument>(Base->stripPointerCasts());
  const bool IsKnown =
      Buffer && S.GpuTM.getParm(*S.MF, Buffer->getArgNo(), Parm);
  KCLC_ASSERT(IsKnown && "Indexed access to something else than a buffer");
  // The narrow form names its one register twice.
  MIB.addReg(Parm.Location).addReg(Parm.Location + (S.Is64Bit ? 1 : 0));
}

/// Adds the operands from \p First on: index, constant distance, a field that
/// other chips use.
static void addDistance(MachineInstrBuilder &MIB, const CallInst &I,
                        unsigned First, Register Index) {
  MIB.addReg(Index)
      .addImm(getConstantArg(I, First + 1).getZExtValue())
      .addImm(0)
      .addImm(/*Components=*/1)
      .addImm(Mod::Default);
}

/// Says which buffer is accessed, so that others need no order.
static void addMemOperand(KGPUFastISel &S, MachineInstrBuilder &MIB,
                          const CallInst &I, const Value *Base,
                          MachineMemOperand::Flags Flags) {
  MIB.addMemOperand(S.MF->getMachineMemOperand(MachinePointerInfo(Base), Flags,
                                               MemoryLocation::UnknownSize,
                                               Align(1), I.getAAMetadata()));
}

static Register getIndex(KGPUFastISel &S, const Value *V) {
  Register Index = S.getKGPURegForValue(V);
  S.enforceGPR(Index, MVT::i32);
  return Index;
}

bool llvm::KGPUSelectLDGAIntrinsic(KGPUFastISel &S, const CallInst &I,
                                   ResultFlags) {
  const Register Index = getIndex(S, I.getArgOperand(1));
  MachineInstrBuilder MIB = S.emit(getOpcodes(I.getType()).Load);
  // One component: it may already have its place among those of a vector.
  MIB.addDef(S.getKGPURegForValue(&I));
  for (unsigned N = 0; N != 3; ++N)
    MIB.addDef(KGPU::HW_NULL0 + N, RegState::Dead);
  addBase(S, MIB, I.getArgOperand(0));
  addDistance(MIB, I, 1, Index);
  addMemOperand(S, MIB, I, I.getArgOperand(0), MachineMemOperand::MOLoad);
  return true;
}

bool llvm::KGPUSelectSTGAIntrinsic(KGPUFastISel &S, const CallInst &I,
                                   ResultFlags) {
  const Value *V = I.getArgOperand(0);
  const Register Index = getIndex(S, I.getArgOperand(2));
  Register Data = S.getKGPURegForValue(V);
  S.enforceGPR(Data, S.getLegalType(V->getType()));
  MachineInstrBuilder MIB = S.emit(getOpcodes(V->getType()).Store);
  addBase(S, MIB, I.getArgOperand(1));
  MIB.addReg(Data);
  for (unsigned N = 1; N != 4; ++N)
    MIB.addReg(KGPU::HW_NULL0);
  addDistance(MIB, I, 2, Index);
  addMemOperand(S, MIB, I, I.getArgOperand(1), MachineMemOperand::MOStore);
  return true;
}
