//===- MemoryQueries.h - Loads, stores, fences and their memory -*- C++ -*-===//
//
// Queries for instructions that access memory: whether they load, store or are
// atomic, and in which address space. Also identifies fences and copies to
// constant registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_MEMORYQUERIES_H
#define KCLC_CODEGEN_TARGET_INSTR_MEMORYQUERIES_H

#include "CodeGen/Target/Instr/Classes/LDSTInstrInfo.h"

namespace llvm {

/// The address space that an instruction accesses. Generic addresses may point
/// to global, local or private memory, which is only known at run time.
enum KGPUMemType : uint8_t {
  MEM_NONE,
  MEM_LOCAL,
  MEM_GLOBAL,
  MEM_GENERIC,
  MEM_PRIVATE,
  MEM_CONSTANT
};

enum ISA_ACCESS_TYPE : uint8_t {
  ISA_ACCESS_READ = 1,
  ISA_ACCESS_WRITE = 2,
  ISA_ACCESS_READ_WRITE = 3
};

/// Inherited by KGPUInstrInfo.
struct KGPUMemoryQueries {
  static KGPUMemType getMemType(InstrKind K);
  /// Whether \p K may access private memory. Also true for generic accesses.
  static bool isMemTypePrivate(InstrKind K) {
    return mayAccess(K, MEM_PRIVATE);
  }

  // Loads and stores.
  static bool isLDST(InstrKind K) { return K.getClass() == KIC_LDST; }
  static bool isLoadInstruction(InstrKind K) { return K.has(KGPU::LDST::Load); }
  static bool isStoreInstruction(InstrKind K) {
    return K.has(KGPU::LDST::Store);
  }
  static bool isGenericStore(InstrKind K) {
    return isStoreInstruction(K) && getMemType(K) == MEM_GENERIC;
  }
  static bool isPrivateNonGenericLDST(InstrKind K) {
    return (isLoadInstruction(K) || isStoreInstruction(K)) &&
           getMemType(K) == MEM_PRIVATE;
  }
  static bool isNon32bitPrivateNonGenericLDST(InstrKind K) {
    return K.is(KGPU::HFLOADp, KGPU::HFSTOREp, KGPU::HILOADp, KGPU::HISTORE8p,
                KGPU::HISTOREp);
  }
  /// Whether \p K is a load or store, except for atomic operations, image
  /// writes, accesses with a bounds check, prefetches, pipes and ray
  /// intersections.
  static bool isLDSTWithSizeInst(InstrKind K);

  // Kinds of loads and stores.
  static bool isAtomicInstruction(InstrKind K) {
    return K.has(KGPU::LDST::Atomic);
  }
  /// Whether \p K is an atomic operation. Also sets \p Memory for any load or
  /// store: to 1 if it is global, 2 if it is generic, and 0 otherwise.
  static bool isAtomicInstruction(InstrKind K, unsigned &Memory);
  /// Whether \p K is an atomic operation without a data operand: increment or
  /// decrement.
  static bool isUnaryAtomicInstruction(InstrKind K) {
    return K.has(KGPU::LDST::NoData);
  }
  static bool isImageWriteInstruction(InstrKind K) {
    return K.has(KGPU::LDST::ImageWrite);
  }
  static bool isImageReadInstruction(InstrKind K) {
    return LDSTInstrInfo::isLDIB(K);
  }
  static bool isPackedWriteOrRead(InstrKind K) {
    return K.has(KGPU::LDST::Packed);
  }
  /// Whether accesses by \p K are checked against the bounds of a buffer or
  /// image.
  static bool isLDSTWithOOB(InstrKind K) { return K.has(KGPU::LDST::Bounds); }
  static bool isLDGB(InstrKind K) { return K.has(KGPU::LDST::BufferLoad); }
  static bool isHWAddr(InstrKind K) { return K.has(KGPU::LDST::HwAddr); }
  static bool isLoadWithImplicitDst(InstrKind K) {
    return K.has(KGPU::LDST::ImplicitDst);
  }
  static bool isLDLV(InstrKind K) { return K.is(KGPU::LDLVi, KGPU::LDLVm); }
  static bool isLDGA(InstrKind K) {
    return K.isIn(KGPU::Family::GlobalAddressLoad);
  }
  static bool isSTG(InstrKind K) { return K.isIn(KGPU::Family::GlobalStore); }
  static bool isSTGA(InstrKind K) {
    return K.isIn(KGPU::Family::GlobalAddressStore);
  }
  static bool isResQuery(InstrKind K) {
    return K.isIn(KGPU::Family::ResourceQuery);
  }

  // Bindless accesses have operands that describe their resource.
  static bool hasBindlessOps(InstrKind K) { return getNumBindlessOps(K); }
  static unsigned getNumBindlessOps(InstrKind K) {
    return K.has(KGPU::TEX::Bindless) ? 3 : LDSTInstrInfo::getNumBindlessOps(K);
  }

  // Constant memory and constant registers.
  static bool isLDC(InstrKind K) { return K.isIn(KGPU::Family::ConstantLoad); }
  static bool isLDCU(InstrKind K) {
    return isLDC(K) && K.has(KGPU::LDST::Uniform) && !isLDCK(K);
  }
  static bool isLDCK(InstrKind K) {
    return K.isIn(KGPU::Family::ConstantLoadToRegs);
  }
  static bool isLDGK(InstrKind K) {
    return K.is(KGPU::LDGK128ri, KGPU::LDGK256ri, KGPU::LDGK4ri);
  }
  static bool isLDIBK(InstrKind K) { return LDSTInstrInfo::isLDIBK(K); }
  static bool isSTC(InstrKind K) {
    return K.has(KGPU::LDST::Store | KGPU::LDST::Constant) &&
           K.getISAOpcode() == 28;
  }
  static bool isSTSC(InstrKind K) {
    return K.has(KGPU::LDST::Store | KGPU::LDST::Constant) &&
           K.getISAOpcode() == 29;
  }

  /// Whether \p K is a fence of global memory, or a full generic one. Excludes
  /// fences whose scope is the GPU (FENCE...gpu), and generic fences for only
  /// reads or writes.
  static bool isGlobalFence(InstrKind K) {
    return K.is(KGPU::FENCE, KGPU::FENCEg, KGPU::FENCEgr, KGPU::FENCEgw);
  }
  static bool isNeedDCacheClean(const MachineInstr &MI) {
    return Mod::DataCacheClean.get(KGPUInstrInfoBase::getModifierVal(MI));
  }

  /// Returns the number of dimensions of the accessed buffer or image, minus 1,
  /// as Mk4 chips encode it.
  static unsigned getDimFromOOBInstrMk4(const MachineInstr &MI);
  /// Returns the number of coordinates of a wave-matrix access to an image, and
  /// the operand with the coordinates in \p Coords. Returns 0 for all others.
  static unsigned getDimForWMM(const MachineInstr &MI, MachOpdSet &Coords);

private:
  static bool mayAccess(InstrKind K, KGPUMemType Memory) {
    KGPUMemType Type = getMemType(K);
    return Type == Memory || Type == MEM_GENERIC;
  }
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_MEMORYQUERIES_H
