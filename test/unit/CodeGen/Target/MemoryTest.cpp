//===- MemoryTest.cpp - Kinds of memory, and what may be reordered --------===//

#include "TargetFixture.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

struct MemoryTest : TargetFixture {
  MachineInstr &storeLocal(unsigned Opcode, unsigned Offset, unsigned Length) {
    return build(Opcode, {use(R1_0), imm(Offset), use(R2_0), use(R2_1),
                          use(R2_2), use(R2_3), imm(Length), imm(1)});
  }
};

TEST_F(MemoryTest, KindsFollowTheFlags) {
  for (auto [Opcode, Kind] :
       {std::pair<unsigned, KGPUMemType>(ILOADg, MEM_GLOBAL),
        {ILOADgen64, MEM_GENERIC},
        {ILOADp, MEM_PRIVATE},
        {PREDLOADg, MEM_PRIVATE},
        {ISTOREc, MEM_CONSTANT},
        {ILOADlw, MEM_LOCAL},
        {FADDlr, MEM_LOCAL},
        {FADDrr, MEM_NONE},
        {FMAD32rrd, MEM_LOCAL},
        {CVTl, MEM_LOCAL},
        {FENCE, MEM_GENERIC},
        {BARl, MEM_LOCAL},
        {FSAMi, MEM_NONE},
        {TargetOpcode::COPY, MEM_NONE}})
    EXPECT_EQ(KGPUInstrInfo::getMemType(Opcode), Kind)
        << TII->getName(Opcode).str();
}

// How many opcodes each of these queries is true for.
TEST_F(MemoryTest, QueriesSelectTheirFamilies) {
  auto Count = [](bool (*Query)(InstrKind)) {
    unsigned N = 0;
    for (unsigned Opcode = 0; Opcode != NumOpcodes; ++Opcode)
      N += Query(Opcode);
    return N;
  };
  EXPECT_EQ(Count(KGPUInstrInfo::isLDCU), 8u);
  EXPECT_EQ(Count(KGPUInstrInfo::isSTC), 6u);
  EXPECT_EQ(Count(KGPUInstrInfo::isSTSC), 6u);
  EXPECT_EQ(Count(LDSTInstrInfo::isBufferAtomic), 208u);
  EXPECT_EQ(Count(LDSTInstrInfo::isSTIB), 60u);
  EXPECT_EQ(Count(LDSTInstrInfo::isLDIB), 64u);
  EXPECT_EQ(Count(LDSTInstrInfo::isUniform), 43u);
  EXPECT_EQ(Count(LDSTInstrInfo::isSTTHR), 12u);
}

TEST_F(MemoryTest, ScalarLoadsHaveVectorForms) {
  EXPECT_EQ(LDSTInstrInfo::getVectorBasicLoadOpcode(HFLOADTHRg64),
            VLOAD16THRg64);
  EXPECT_EQ(LDSTInstrInfo::getVectorBasicLoadOpcode(FLOADTHRCCHEg), 0u);
}

TEST_F(MemoryTest, LocalAccessesCompareTheirBytes) {
  using Queries = KGPUMemoryQueries;
  MachineInstr &Full = storeLocal(FSTOREl, 0, 4);
  MachineInstr &Half = storeLocal(HFSTOREl, 0, 4);
  EXPECT_EQ(KGPUInstrInfo::IsAlias(Full, storeLocal(FSTOREl, 0, 4)),
            Queries::SameLocation);
  EXPECT_EQ(KGPUInstrInfo::IsAlias(Full, storeLocal(FSTOREl, 0, 2)),
            Queries::MayAlias);
  EXPECT_EQ(KGPUInstrInfo::IsAlias(Full, storeLocal(FSTOREl, 8, 4)),
            Queries::MayAlias);
  EXPECT_EQ(KGPUInstrInfo::IsAlias(Half, storeLocal(HFSTOREl, 8, 4)),
            Queries::NoAlias);
  MachineInstr &Load =
      build(FLOADl, {def(R3_0), use(R1_0), imm(16), imm(4), imm(1)});
  EXPECT_EQ(KGPUInstrInfo::IsAlias(Full, Load), Queries::MayAlias);
  MachineInstr &FarLoad =
      build(FLOADl, {def(R3_0), use(R1_0), imm(32), imm(4), imm(1)});
  EXPECT_EQ(KGPUInstrInfo::IsAlias(Load, FarLoad), Queries::NoAlias);
}

// Stores to one slot must keep their order as soon as they share a byte.
TEST_F(MemoryTest, PrivateStoresMayOverlap) {
  auto Store = [&](int Slot, unsigned Offset) -> MachineInstr & {
    return build(FSTOREp,
                 {MachineOperand::CreateFI(Slot), imm(Offset), use(R2_0),
                  use(R2_1), use(R2_2), use(R2_3), imm(4), imm(1)});
  };
  MachineInstr &A = Store(0, 0);
  EXPECT_EQ(KGPUInstrInfo::IsAlias(A, Store(0, 8)), KGPUInstrInfo::MayAlias);
  EXPECT_EQ(KGPUInstrInfo::IsAlias(A, Store(0, 16)), KGPUInstrInfo::NoAlias);
  EXPECT_EQ(KGPUInstrInfo::IsAlias(A, Store(1, 0)), KGPUInstrInfo::NoAlias);
}

} // namespace
