#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "Chip/TargetFeatures.h"
#include "TargetFixture.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
struct RegisterBudgetTest : TargetFixture {
  MinimumFootprint Footprint;

  void SetUp() override { initializeTargetFeaturesOnce(0x44021400); }
  Register create(const TargetRegisterClass &RC) {
    return MF->getRegInfo().createVirtualRegister(&RC);
  }
  unsigned estimate() {
    return getMinimumGPRFootprintEstimateFrom(*MF, Footprint);
  }
};
} // namespace

TEST_F(RegisterBudgetTest, EstimateFollowsTheWidestInstruction) {
  EXPECT_EQ(estimate(), 2u);
  // Five full and three half registers weigh seven.
  SmallVector<MachineOperand, 8> Operands;
  for (unsigned I = 0; I < 8; ++I)
    Operands.push_back(use(create(I < 5 ? FullRCRegClass : HalfRCRegClass)));
  BuildMI(MBB, DebugLoc(), TII->get(TargetOpcode::INLINEASM)).add(Operands);
  EXPECT_EQ(estimate(), 4u);
  build(IADDrr,
        {def(create(FullRCRegClass)), Operands[0], Operands[1], imm(1)});
  EXPECT_EQ(estimate(), 4u);
  EXPECT_EQ(Footprint.PerInstruction[MinimumFootprint::Half], 3u);
  EXPECT_EQ(Footprint.AcrossBlocks[MinimumFootprint::Full], 0u);
}

TEST_F(RegisterBudgetTest, ValuesBetweenBlocksCountOnce) {
  MachineBasicBlock *Next = MF->CreateMachineBasicBlock();
  MF->push_back(Next);
  for (unsigned I = 0; I < 9; ++I) {
    Register Reg = create(FullRCRegClass);
    build(IMOVri, {def(Reg), imm(I), imm(1)});
    for (unsigned Use = 0; Use < 2; ++Use)
      BuildMI(Next, DebugLoc(), TII->get(EXTENDREGUSE))
          .addReg(Reg)
          .addImm(Mod::Default);
  }
  EXPECT_EQ(estimate(), 2u + 3u);
  EXPECT_EQ(Footprint.AcrossBlocks[MinimumFootprint::Full], 9u);
}

TEST_F(RegisterBudgetTest, StrictestKernelDecides) {
  TM->CompileOpts.Language = Language_OpenCL;
  TM->CompileOpts.ShaderType = Shader_Kernel;
  unsigned &Budget = TM->CompileOpts.RegisterFootprint;
  Function &F = MF->getFunction();
  NamedMDNode *Kernels = M.getOrInsertNamedMetadata("opencl.kernels");
  Kernels->addOperand(MDNode::get(Context, ConstantAsMetadata::get(&F)));
  TM->addCallGraphInfo(F, nullptr);
  EXPECT_TRUE(setRegBudget(*MF));
  EXPECT_EQ(Budget, 0u);
  // Without a barrier not all waves of a work-group have to be resident.
  TM->set_function_attribute(&F, FuncRegPerItem, 12);
  EXPECT_TRUE(setRegBudget(*MF));
  EXPECT_EQ(Budget, 48u);
  TM->set_function_attribute(&F, FuncHasBarrier, 1);
  EXPECT_TRUE(setRegBudget(*MF));
  EXPECT_EQ(Budget, 12u);
}

TEST_F(RegisterBudgetTest, CallsNeedSplitPools) {
  TM->CompileOpts.Language = Language_OpenCL;
  TM->CompileOpts.ShaderType = Shader_Kernel;
  TM->CompileOpts.EnableSinglePool = true;
  Function &F = MF->getFunction();
  ReturnInst::Create(Context, BasicBlock::Create(Context, "", &F));
  EXPECT_FALSE(tryEnableSinglePool(*TM, M)); // a function that is no kernel
  TM->setRegFileMode(RegFile_Undecided);
  F.setName("__kstr_preallocRegisterFunc");
  EXPECT_TRUE(tryEnableSinglePool(*TM, M));
}
