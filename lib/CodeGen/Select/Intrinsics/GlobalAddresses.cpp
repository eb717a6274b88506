//===- GlobalAddresses.cpp - Select indexed global accesses ---------------===//
//
// Selects the intrinsics that IndexedAccesses.cpp creates: loads and stores of
// global memory at the address of a buffer plus an index. The memory
// instruction adds the index itself, which saves an addition. On newer chips
// (KF_VEC_CONST_BASE), it can read the address of the buffer from constant
// registers.
//
//===----------------------------------------------------------------------===//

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

/// Strips constant offsets from \p Pointer if their sum is 0. After a loop that
/// needs the address of another element, buffers are addressed relative to
/// that.
static const Value &findBuffer(const Value &Pointer, const DataLayout &DL) {
  APInt Offset(DL.getIndexTypeSizeInBits(Pointer.getType()), 0);
  const Value *Start = Pointer.stripAndAccumulateConstantOffsets(
      DL, Offset, /*AllowNonInbounds=*/true);
  return Offset.isZero() ? *Start : *Pointer.stripPointerCasts();
}

/// Adds the address of the buffer: constant registers if the instruction can
/// read them.
static void addBase(KGPUFastISel &S, MachineInstrBuilder &MIB,
                    const Value *Buffer) {
  const Register Base = S.getBufferAddress(findBuffer(*Buffer, S.DL));
  // A 32-bit address has its register twice.
  MIB.addReg(Base).addReg(S.Is64Bit ? next(Base, 1) : Base);
}

/// Describes the accessed buffer for alias analysis.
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

static bool needsSignExtension(const User *U) {
  const auto *Compare = dyn_cast<ICmpInst>(U);
  return isa<SExtInst, SIToFPInst>(U) || (Compare && !Compare->isUnsigned());
}

/// Byte loads extend their result: with its sign if all users need that.
static unsigned getLoadOpcode(const CallInst &Loaded) {
  const Type *T = Loaded.getType();
  return T->isIntegerTy(8) && all_of(Loaded.users(), needsSignExtension)
             ? unsigned(KGPU::ILDGA8)
             : getOpcodes(T).Load;
}

bool llvm::KGPUSelectLDGAIntrinsic(KGPUFastISel &S, const CallInst &I,
                                   ResultFlags) {
  const Register Index = getIndex(S, I.getArgOperand(1));
  const Value *Base = I.getArgOperand(0);
  MachineInstrBuilder MIB = S.emit(getLoadOpcode(I));
  // Only one component is loaded, whose register may already be part of a
  // vector.
  MIB.addDef(S.getKGPURegForValue(&I));
  for (unsigned N = 0; N != 3; ++N)
    MIB.addDef(KGPU::HW_NULL0 + N, RegState::Dead);
  addBase(S, MIB, Base);
  MIB.addReg(Index)
      .addImm(getConstantArg(I, 2).getZExtValue())
      .addImm(getConstantArg(I, 3).getZExtValue())
      .addImm(/*Components=*/1)
      .addImm(Mod::Default);
  addMemOperand(S, MIB, I, Base, MachineMemOperand::MOLoad);
  return true;
}

bool llvm::KGPUSelectSTGAIntrinsic(KGPUFastISel &S, const CallInst &I,
                                   ResultFlags) {
  const Value *V = I.getArgOperand(0), *Base = I.getArgOperand(1);
  const Register Index = getIndex(S, I.getArgOperand(2));
  const EVT VT = S.getLegalType(V->getType());
  const unsigned Count = getNumElementsForVT(VT);
  const Register Data = S.obtainLegalRegsForStoreValue(V);
  Type *Element = V->getType()->getScalarType();
  // If the index is in elements and not in bytes, the last immediate is, too.
  const bool CountsBytes = getTargetFeatureFlag(KF_VEC_CONST_BASE);
  const unsigned ElementSize = Element->getPrimitiveSizeInBits() / 8;
  for (unsigned First = 0; First < Count; First += 4) {
    const unsigned Size = std::min(4u, Count - First);
    Register Part = next(Data, First);
    if (Size > 1)
      KGPURI::setRegHint(S.MRI, Part, KGPURI::RegMustVec, Size);
    S.enforceGPR(
        Part, Size > 1 ? EVT::getVectorVT(I.getContext(), getBaseType(VT), Size)
                       : getBaseType(VT));
    MachineInstrBuilder MIB = S.emit(getOpcodes(Element).Store);
    addBase(S, MIB, Base);
    for (unsigned N = 0; N != 4; ++N)
      MIB.addReg(N < Size ? unsigned(Part + N) : KGPU::HW_NULL0);
    MIB.addReg(Index)
        .addImm(getConstantArg(I, 3).getZExtValue() +
                (CountsBytes ? First * ElementSize : 0))
        .addImm(getConstantArg(I, 4).getZExtValue() + (CountsBytes ? 0 : First))
        .addImm(Size)
        .addImm(Mod::Default | (Size > 1 ? Mod::MultiComponent : 0));
    addMemOperand(S, MIB, I, Base, MachineMemOperand::MOStore);
  }
  return true;
}
