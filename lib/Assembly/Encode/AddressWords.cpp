//===- AddressWords.cpp - Addresses in the words of loads and stores ------===//

#include "Assembly/Encode/AddressWords.h"
#include "Assembly/Encode/Sources.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

using F = CInstrIsaLDST;

/// Writes \p Value to a field that the low bits may have to do with.
static void put(uint64_t &Word, BitField Field, uint64_t Value) {
  Field.set(Word, Value & Field.max());
}

/// What an address with two registers has in the same place whether it is read
/// or written: the top of a base in the constant file, and bit 8 of the offset.
static void encodeIndexedBase(uint64_t &Word, const MemoryAddress &M) {
  put(Word, F::OffsetBit8, M.Offset >> 8);
  const bool IsConstant = M.Base->Type == RegisterType::Constant;
  put(Word, F::ConstBase, IsConstant);
  put(Word, F::ConstBaseHi, IsConstant ? M.Base->Index >> 8 : 0);
}

void llvm::KGPU::Asm::encodeSourceAddress(uint64_t &Word,
                                          const MemoryAddress &M,
                                          unsigned Generation) {
  if (M.Base)
    put(Word, F::Src0Addr, getRegisterNumber(*M.Base));
  put(Word, F::Src0Rel, M.Base.hasValue());
  if (!M.Index || (Generation == Mk4 && M.Offset)) {
    // Without a base the offset is the address.
    if (!M.Base)
      F::Src0Imm.set(Word, 1);
    put(Word, F::Src0Wide, M.Offset);
    return;
  }
  put(Word, F::DstAddr, M.Offset);
  put(Word, F::Src0, getRegisterNumber(*M.Index));
  encodeIndexedBase(Word, M);
}

void llvm::KGPU::Asm::encodeTargetAddress(uint64_t &Word,
                                          const MemoryAddress &M,
                                          unsigned Generation) {
  if (M.Base)
    put(Word, F::DstAddr, getRegisterNumber(*M.Base));
  put(Word, F::DstRel, M.Base.hasValue());
  if (!M.Index || (Generation == Mk4 && M.Offset)) {
    if (!M.Base)
      F::DstMode.set(Word, 1);
    put(Word, F::Dst, M.Offset);
    put(Word, F::Src0Hi, M.Offset >> 8);
    return;
  }
  put(Word, F::Dst, getRegisterNumber(*M.Index));
  put(Word, F::Src0Addr, M.Offset);
  encodeIndexedBase(Word, M);
}

void llvm::KGPU::Asm::encodeConstantAddress(uint64_t &Word,
                                            const MemoryAddress &M,
                                            bool IsLoad) {
  constexpr BitField LoadHigh{F::DstAddr.First, 4}, StoreHigh{9, 4};
  put(Word, F::DstRel, M.IsInA1);
  put(Word, F::Dst, M.Offset);
  put(Word, IsLoad ? LoadHigh : StoreHigh, M.Offset >> 8);
}
