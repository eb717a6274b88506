/*
 * Checks both ways to delimit a preamble: as machine blocks that are created in front of the main
 * body, and as IR between the calls that begin and end it. Both tests also cover a malformed
 * preamble.
 */
#include "CodeGen/Target/Preamble.h"
#include "Support/Recovery.h"
#include "TargetFixture.h"

using namespace llvm;

TEST_F(TargetFixture, PreambleIsInFrontOfTheMainBody) {
  build(KGPU::END, {imm(0)});
  EXPECT_EQ(TM->getMainShaderEntryBlock(*MF), MBB);
  EXPECT_FALSE(TM->isInPreamble(*MBB));
  // The result is the last block of the preamble. The old entry block stays the main entry and
  // ends up at the back of the function.
  MachineBasicBlock *End = KGPU::createPreambleSection(*MF);
  EXPECT_EQ(TM->getMainShaderEntryBlock(*MF), MBB);
  EXPECT_EQ(&MF->back(), MBB);
  EXPECT_TRUE(TM->isInPreamble(MF->front()));
  EXPECT_TRUE(TM->isInPreamble(*End));
  EXPECT_FALSE(TM->isInPreamble(*MBB));
  EXPECT_TRUE(MF->verify(nullptr, nullptr, /*AbortOnError=*/false));
  // One more successor leaves it open where the main body starts, so the lookup has to fail
  // instead of picking one.
  End->addSuccessor(MF->CreateMachineBasicBlock());
  EXPECT_FALSE(sys::runRecoverable([&] { TM->getMainShaderEntryBlock(*MF); }));
}

TEST_F(TargetFixture, PreambleIsFoundByItsCalls) {
  const std::unique_ptr<Module> M = parseModule(R"(
    declare void @llvm.kgpu.preamble.begin()
    declare void @llvm.kgpu.preamble.end()
    declare void @llvm.kgpu.fake.preamble.begin()
    declare void @llvm.kgpu.fake.preamble.end()
    define void @with() {
      call void @llvm.kgpu.preamble.begin()
      call void @llvm.kgpu.preamble.end()
      br label %fake
    fake:
      call void @llvm.kgpu.fake.preamble.begin()
      br label %end
    end:
      call void @llvm.kgpu.fake.preamble.end()
      br label %main
    main:
      ret void
    }
    define void @open() {
      call void @llvm.kgpu.preamble.begin()
      ret void
    })");
  ASSERT_TRUE(M);
  const Function &With = *M->getFunction("with");
  auto [Begin, End] = KGPU::findPreambleSection(With);
  ASSERT_TRUE(Begin && End);
  EXPECT_EQ(Begin->getNextNode(), End);
  SmallVector<BasicBlock *, 4> Fake;
  KGPU::findFakePreambleSection(With, Fake);
  // The fake preamble begins in one block and ends in the next, and both are collected.
  EXPECT_EQ(Fake.size(), 2u);
  EXPECT_EQ(KGPU::findPreambleSection(*M->getFunction("open")).first, nullptr);
}
