//===- MemoryQueries.cpp - Loads, stores, fences and their memory ---------===//

#include "CodeGen/Target/Instr/MemoryQueries.h"

using namespace llvm;
using namespace llvm::KGPU;

using Base = KGPUInstrInfoBase;

// For the arithmetic classes, only flags of sources that read local memory matter, so they give
// MEM_LOCAL or MEM_NONE. Callers that want real loads and stores must also check the class, as
// isLongSyncInstr does.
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
    // Local is the fallback: a load or store with none of these four flags is reported as local.
    return K.has(LDST::Global)     ? MEM_GLOBAL
           : K.has(LDST::Private)  ? MEM_PRIVATE
           : K.has(LDST::Generic)  ? MEM_GENERIC
           : K.has(LDST::Constant) ? MEM_CONSTANT
                                   : MEM_LOCAL;
  case KIC_SYNC:
    // A SYNC instruction with neither flag counts as generic, so mayAccess matches it for any
    // address space.
    return K.has(SYNC::Global)  ? MEM_GLOBAL
           : K.has(SYNC::Local) ? MEM_LOCAL
                                : MEM_GENERIC;
  default:
    return MEM_NONE;
  }
}

bool KGPUMemoryQueries::isAtomicInstruction(InstrKind K, unsigned &Memory) {
  // Memory keeps its old value if K is not in the LDST class, so callers that read it afterwards
  // must initialise it. Private and constant accesses give 0, just like local ones.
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

/// Returns the format of the access, from the operand before the length.
static unsigned getFormat(const MachineInstr &MI) {
  return MI.getOperand(LDSTInstrInfo::getLengthMachOpdLoc(MI) - 1).getImm();
}

/// Returns the number of coordinates in \p Src1. Returns 0 for loads whose
/// source 1 is something else.
static unsigned getNumCoords(const MachineInstr &MI, const MachOpdSet &Src1) {
  InstrKind K(MI);
  // Anything without the Load flag has coordinates. Of the instructions with it, only buffer
  // loads, buffer atomics and LDIB do.
  bool HasCoords = !K.has(LDST::Load) || K.has(LDST::BufferLoad) ||
                   LDSTInstrInfo::isBufferAtomic(K) || LDSTInstrInfo::isLDIB(K);
  return HasCoords ? Src1.getNumElems() : 0;
}

unsigned KGPUMemoryQueries::getDimFromOOBInstrMk4(const MachineInstr &MI) {
  MachOpdSet Src1 = Base::getISASrcOpd(MI, 1);
  // Source 1 is not a register here, so there are no coordinates to count. Only a resource query
  // with a format below 3 has a dimension, which is the format itself.
  if (!Src1.isReg())
    return isResQuery(MI) && getFormat(MI) < 3 ? getFormat(MI) : 0;
  unsigned Coords = getNumCoords(MI, Src1);
  if (!Coords)
    return 0;
  // A nonzero format decides alone: 2 gives 1, and others give 0. Only format 0 falls through to
  // the coordinates, where 3 of them give 2.
  if (unsigned Format = getFormat(MI))
    return Format == 2;
  KCLC_ASSERT(Coords <= 3 && "invalid dim");
  // Cannot wrap around, because zero coordinates returned above.
  return Coords - 1;
}

unsigned KGPUMemoryQueries::getDimForWMM(const MachineInstr &MI,
                                         MachOpdSet &Coords) {
  // Coords is not written on this path, so callers must check for a result of 0 before they use
  // it.
  if (!LDSTInstrInfo::isLdibBlkC(MI) && !LDSTInstrInfo::isLdibBlkL(MI) &&
      !LDSTInstrInfo::isStibBlk(MI))
    return 0;
  Coords = Base::getISASrcOpd(MI, 1);
  return Coords.getNumElems();
}
