//===- MemoryTest.cpp - Address spaces and classes of accesses ------------===//

#include "TargetFixture.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

using MemoryTest = TargetFixture;

// The kind can't be read off an opcode's name: ILOADg is global, but PREDLOADg is private.
// Arithmetic that takes an operand from local memory, such as FADDlr, counts as a local access
// too, while FADDrr has none.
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

// Checks the number of opcodes for which each query is true.
TEST_F(MemoryTest, QueriesSelectTheirFamilies) {
  // A query returns a bool, which adds 0 or 1. The loop starts at opcode 0, so a query that
  // wrongly accepts a generic opcode changes its count as well.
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
  // 0 stands for a load without a vector form, so callers have to check the result before they
  // build with it.
  EXPECT_EQ(LDSTInstrInfo::getVectorBasicLoadOpcode(FLOADTHRCCHEg), 0u);
}

} // namespace
