//===- MemoryQueries.cpp - Which memory an instruction touches ------------===//

#include "CodeGen/Target/Instr/MemoryQueries.h"

using namespace llvm;
using namespace llvm::KGPU;

using Base = KGPUInstrInfoBase;

KGPUMemType KGPUMemoryQueries::getMemType(InstrKind K) {
  switch (K.getClass()) {
  case KIC_MOV:
    return K.hasAny(MOV::SrcLocal | MOV::SrcDirect) ? MEM_LOCAL : MEM_NONE;
  case KIC_ALU2:
    return K.hasAny(ALU2::Src0Local | ALU2::Src1Local | ALU2::Src0Direct |
                    ALU2::Src1Direct)
               ? MEM_LOCAL
               : MEM_NONE;
  case KIC_ALU3:
    return K.hasAny(ALU3::Src0Local | ALU3::Src2Local | ALU3::Src0Direct |
                    ALU3::Src2Direct)
               ? MEM_LOCAL
               : MEM_NONE;
  case KIC_LDST:
    return K.has(LDST::Global)     ? MEM_GLOBAL
           : K.has(LDST::Private)  ? MEM_PRIVATE
           : K.has(LDST::Generic)  ? MEM_GENERIC
           : K.has(LDST::Constant) ? MEM_CONSTANT
                                   : MEM_LOCAL;
  case KIC_SYNC:
    return K.has(SYNC::Global)  ? MEM_GLOBAL
           : K.has(SYNC::Local) ? MEM_LOCAL
                                : MEM_GENERIC;
  default:
    return MEM_NONE;
  }
}

bool KGPUMemoryQueries::isAtomicInstruction(InstrKind K, unsigned &Memory) {
  if (isLDST(K))
    Memory = K.has(LDST::Global) ? 1 : K.has(LDST::Generic) ? 2 : 0;
  return isAtomicInstruction(K);
}

bool KGPUMemoryQueries::isLDSTWithSizeInst(InstrKind K) {
  return K.hasAny(LDST::Load | LDST::Store) &&
         !K.hasAny(LDST::Atomic | LDST::ImageWrite | LDST::Bounds) &&
         !K.is(PREFETCH, RAY_INTERSECTION) && !LDSTInstrInfo::isPipe(K);
}

//===----------------------------------------------------------------------===//
// Dimensions
//===----------------------------------------------------------------------===//

/// The operand before the length tells the format of the access.
static unsigned getFormat(const MachineInstr &MI) {
  return MI.getOperand(LDSTInstrInfo::getLengthMachOpdLoc(MI) - 1).getImm();
}

/// The number of coordinate registers of an instruction that has some; 0 for
/// loads whose source 1 is something else.
static unsigned getNumCoords(const MachineInstr &MI, const MachOpdSet &Src1) {
  InstrKind K(MI);
  bool HasCoords = !K.has(LDST::Load) || K.has(LDST::BufferLoad) ||
                   LDSTInstrInfo::isBufferAtomic(K) || LDSTInstrInfo::isLDIB(K);
  return HasCoords ? Src1.getNumElems() : 0;
}

unsigned KGPUMemoryQueries::getDimFromOOBInstrMk4(const MachineInstr &MI) {
  MachOpdSet Src1 = Base::getISASrcOpd(MI, 1);
  if (!Src1.isReg())
    return isResQuery(MI) && getFormat(MI) < 3 ? getFormat(MI) : 0;
  unsigned Coords = getNumCoords(MI, Src1);
  if (!Coords)
    return 0;
  if (unsigned Format = getFormat(MI))
    return Format == 2;
  KCLC_ASSERT(Coords <= 3 && "invalid dim");
  return Coords - 1;
}

unsigned KGPUMemoryQueries::getDimForWMM(const MachineInstr &MI,
                                         MachOpdSet &Coords) {
  if (!LDSTInstrInfo::isLdibBlkC(MI) && !LDSTInstrInfo::isLdibBlkL(MI) &&
      !LDSTInstrInfo::isStibBlk(MI))
    return 0;
  Coords = Base::getISASrcOpd(MI, 1);
  return Coords.getNumElems();
}

//===----------------------------------------------------------------------===//
// Dependences
//===----------------------------------------------------------------------===//

using AliasResult = KGPUMemoryQueries::AliasResult;

/// Accesses through images go by slot; images in different slots are different.
static AliasResult compareImages(const MachineInstr &A, const MachineInstr &B) {
  MachOpdSet SlotA = Base::getISASrcOpd(A, 2), SlotB = Base::getISASrcOpd(B, 2);
  if (!SlotA.isImm() || !SlotB.isImm())
    return KGPUMemoryQueries::MayAlias;
  return SlotA.getImm(0) == SlotB.getImm(0) ? KGPUMemoryQueries::SameLocation
                                            : KGPUMemoryQueries::NoAlias;
}

/// The bytes that a load or store covers. Byte types count with the size of
/// their register, which errs on the safe side.
static int64_t getNumBytes(const MachineInstr &MI) {
  unsigned ElementSize = InstrKind(MI).get(LDST::Type) % 2 ? 4 : 2;
  return int64_t(LDSTInstrInfo::getDataLength(MI)) * ElementSize;
}

/// Two accesses with the same base.
static bool overlap(const MachineInstr &A, int64_t OffsetA,
                    const MachineInstr &B, int64_t OffsetB) {
  return OffsetA < OffsetB + getNumBytes(B) &&
         OffsetB < OffsetA + getNumBytes(A);
}

static AliasResult comparePrivateStores(const MachineInstr &A,
                                        const MachineInstr &B) {
  MachOpdSet::MemoryRef MemA = Base::getISADstOpd(A, 0).getMemory(),
                        MemB = Base::getISADstOpd(B, 0).getMemory();
  if (MemA.Base != MemB.Base || MemA.Index != MemB.Index)
    return KGPUMemoryQueries::MayAlias;
  if (MemA.FrameIndex != MemB.FrameIndex)
    return KGPUMemoryQueries::NoAlias;
  if (MemA.Offset == MemB.Offset)
    return KGPUMemoryQueries::SameLocation;
  return overlap(A, MemA.Offset, B, MemB.Offset) ? KGPUMemoryQueries::MayAlias
                                                 : KGPUMemoryQueries::NoAlias;
}

static MachOpdSet getLocalAddress(const MachineInstr &MI) {
  return KGPUMemoryQueries::isLocalMLoad(MI) ? Base::getISASrcOpd(MI, 0)
                                             : Base::getISADstOpd(MI, 0);
}

static AliasResult compareLocalAccesses(const MachineInstr &A,
                                        const MachineInstr &B) {
  MachOpdSet AddrA = getLocalAddress(A), AddrB = getLocalAddress(B);
  if (AddrA.getNumElems() != 1 || AddrB.getNumElems() != 1)
    return KGPUMemoryQueries::MayAlias;
  if (AddrA.isImm() && AddrB.isImm())
    return AddrA.getImm(0) == AddrB.getImm(0) ? KGPUMemoryQueries::SameLocation
                                              : KGPUMemoryQueries::NoAlias;
  if (!AddrA.isMemory() || !AddrB.isMemory())
    return KGPUMemoryQueries::MayAlias;

  const MachOpdSet::MemoryRef &MemA = AddrA.getMemory();
  const MachOpdSet::MemoryRef &MemB = AddrB.getMemory();
  if (MemA.Base != MemB.Base || MemA.HasIndex != MemB.HasIndex ||
      MemA.Index != MemB.Index || MemA.FrameIndex != MemB.FrameIndex)
    return KGPUMemoryQueries::MayAlias;
  if (MemA.Offset == MemB.Offset)
    return LDSTInstrInfo::getDataLength(A) == LDSTInstrInfo::getDataLength(B)
               ? KGPUMemoryQueries::SameLocation
               : KGPUMemoryQueries::MayAlias;
  // A load next to a store stays where it is even when they do not meet.
  bool SameKind =
      KGPUMemoryQueries::isLocalMLoad(A) == KGPUMemoryQueries::isLocalMLoad(B);
  return overlap(A, MemA.Offset, B, MemB.Offset) || !SameKind
             ? KGPUMemoryQueries::MayAlias
             : KGPUMemoryQueries::NoAlias;
}

AliasResult KGPUMemoryQueries::IsAlias(const MachineInstr &A,
                                       const MachineInstr &B) {
  InstrKind KA(A), KB(B);
  for (InstrKind K : {KA, KB})
    if (K.is(COMBINEVEC2, COMBINEVEC3, COMBINEVEC4))
      return MayAlias;
  auto IsImageAccess = [](InstrKind K) {
    return isImageWriteInstruction(K) || isImageReadInstruction(K);
  };
  if (IsImageAccess(KA) && IsImageAccess(KB) &&
      (isImageWriteInstruction(KA) || isImageWriteInstruction(KB)))
    return compareImages(A, B);
  if (isPrivateStore(KA) && isPrivateStore(KB))
    return comparePrivateStores(A, B);
  if (isLocalLDST(KA) && isLocalLDST(KB))
    return compareLocalAccesses(A, B);
  return MayAlias;
}
