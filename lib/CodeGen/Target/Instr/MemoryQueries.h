//===- MemoryQueries.h - Which memory an instruction touches ----*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_MEMORYQUERIES_H
#define KCLC_CODEGEN_TARGET_INSTR_MEMORYQUERIES_H

#include "CodeGen/Target/Instr/Classes/LDSTInstrInfo.h"

namespace llvm {

/// What kind of memory an instruction addresses. Generic addresses are known
/// only when the program runs and may lead to any of the others.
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

/// Part of KGPUInstrInfo. A query for one kind of memory is also true for
/// generic accesses, unless its name or comment says otherwise.
struct KGPUMemoryQueries {
  static KGPUMemType getMemType(InstrKind K);
  static bool isMemTypePrivate(InstrKind K) { return mayTouch(K, MEM_PRIVATE); }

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
  /// Moves as many components as its length operand says.
  static bool isLDSTWithSizeInst(InstrKind K);

  // Kinds of loads and stores.
  static bool isAtomicInstruction(InstrKind K) {
    return K.has(KGPU::LDST::Atomic);
  }
  /// For any load or store, \p Memory becomes 1 when it is global, 2 when it is
  /// generic and 0 otherwise.
  static bool isAtomicInstruction(InstrKind K, unsigned &Memory);
  /// The atomics without a data operand: increment and decrement.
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
  /// Checks the access against the bounds of a buffer or image.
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

  // Bindless accesses carry operands that describe their resource.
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

  // Fences. The forms that only order accesses for the whole GPU, or only reads
  // or writes of generic memory, do not count.
  static bool isGlobalFence(InstrKind K) {
    return K.is(KGPU::FENCE, KGPU::FENCEg, KGPU::FENCEgr, KGPU::FENCEgw);
  }
  static bool isNeedDCacheClean(const MachineInstr &MI) {
    return Mod::DataCacheClean.get(KGPUInstrInfoBase::getModifierVal(MI));
  }

  /// Dimensions beyond the first, in the words of Mk4 chips.
  static unsigned getDimFromOOBInstrMk4(const MachineInstr &MI);
  /// Coordinates of a wave-matrix block transfer, whose decoded operand goes to
  /// \p Coords; 0 for other instructions.
  static unsigned getDimForWMM(const MachineInstr &MI, MachOpdSet &Coords);

private:
  static bool mayTouch(InstrKind K, KGPUMemType Memory) {
    KGPUMemType Type = getMemType(K);
    return Type == Memory || Type == MEM_GENERIC;
  }
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_MEMORYQUERIES_H
