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
  switch (T->getScalarSizeInBits()) {
  case 8:
    return {KGPU::ULDGA8, KGPU::ISTGA8};
  case 16:
    return T->getScalarType()->isHalfTy()
               ? Opcodes{KGPU::FLDGA16, KGPU::FSTGA16}
               : Opcodes{KGPU::ULDGA16, KGPU::ISTGA16};
  case 32:
    return T->getScalarType()->isFloatTy()
               ? Opcodes{KGPU::FLDGA32, KGPU::FSTGA32}
               : Opcodes{KGPU::ULDGA32, KGPU::ISTGA32};
  default:
    KCLC_UNREACHABLE("Indexed access of another width");
  }
}

/// The first of the constant registers that point to a buffer or a table.
static Register getBase(KGPUFastISel &S, const Value *Base) {
  Base = Base->stripPointerCasts();
  KGPU::ParmVal Parm;
  KGPU::KGPUGregInfo Table;
  if (const auto *Buffer = dyn_cast<Argument>(Base))
    if (S.GpuTM.getParm(*S.MF, Buffer->getArgNo(), Parm))
      return Parm.Location;
  if (const auto *Global = dyn_cast<GlobalVariable>(Base))
    if (S.GpuTM.getGregInfofromGregMap(Global, Table))
      return Table.Register;
  KCLC_UNREACHABLE("Indexed access without a base in constant registers");
}

static void addBase(KGPUFastISel &S, MachineInstrBuilder &MIB,
                    const Value *Base) {
  const Register First = getBase(S, Base);
  // The narrow form names its one register twice.
  MIB.addReg(First).addReg(First + (S.Is64Bit ? 1 : 0));
}

/// Adds the operands from \p First on: index, constant distance, a field that
/// other chips use.
static void addDistance(MachineInstrBuilder &MIB, const CallInst &I,
                        unsigned First, Register Index, unsigned Components) {
  MIB.addReg(Index)
      .addImm(getConstantArg(I, First + 1).getZExtValue())
      .addImm(0)
      .addImm(Components)
      .addImm(Mod::Default | (Components > 1 ? Mod::MultiComponent : 0));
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

static bool extendsSign(const User *U) {
  const auto *Compare = dyn_cast<ICmpInst>(U);
  return isa<SExtInst, SIToFPInst>(U) || (Compare && !Compare->isUnsigned());
}

/// Loads extend bytes on the way: as all want who read \p Loaded.
static unsigned getLoadOpcode(const CallInst &Loaded) {
  const Type *T = Loaded.getType();
  return T->isIntegerTy(8) && all_of(Loaded.users(), extendsSign)
             ? unsigned(KGPU::ILDGA8)
             : getOpcodes(T).Load;
}

bool llvm::KGPUSelectLDGAIntrinsic(KGPUFastISel &S, const CallInst &I,
                                   ResultFlags) {
  const Register Index = getIndex(S, I.getArgOperand(1));
  MachineInstrBuilder MIB = S.emit(getLoadOpcode(I));
  // One component: it may already have its place among those of a vector.
  MIB.addDef(S.getKGPURegForValue(&I));
  for (unsigned N = 0; N != 3; ++N)
    MIB.addDef(KGPU::HW_NULL0 + N, RegState::Dead);
  addBase(S, MIB, I.getArgOperand(0));
  addDistance(MIB, I, 1, Index, /*Components=*/1);
  addMemOperand(S, MIB, I, I.getArgOperand(0), MachineMemOperand::MOLoad);
  return true;
}

bool llvm::KGPUSelectSTGAIntrinsic(KGPUFastISel &S, const CallInst &I,
                                   ResultFlags) {
  const Value *V = I.getArgOperand(0);
  const Register Index = getIndex(S, I.getArgOperand(2));
  const EVT VT = S.getLegalType(V->getType());
  const unsigned Count = getNumElementsForVT(VT);
  Register Data = S.getKGPURegForValue(V);
  if (Count > 1) {
    S.enforceVectorGPR(Data, VT);
    KGPURI::setRegHint(S.MRI, Data, KGPURI::RegMustVec, Count);
  } else {
    S.enforceGPR(Data, VT);
  }
  MachineInstrBuilder MIB = S.emit(getOpcodes(V->getType()).Store);
  addBase(S, MIB, I.getArgOperand(1));
  for (unsigned N = 0; N != 4; ++N)
    MIB.addReg(N < Count ? unsigned(Data + N) : KGPU::HW_NULL0);
  addDistance(MIB, I, 2, Index, Count);
  addMemOperand(S, MIB, I, I.getArgOperand(1), MachineMemOperand::MOStore);
  return true;
}
