/*
 * Checks the limit on registers that a kernel imposes and the choice between split and single
 * register pools. Both tests set the options for an OpenCL kernel by hand and then change one
 * property of the function at a time.
 */
#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "Chip/TargetFeatures.h"
#include "TargetFixture.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {
struct RegisterBudgetTest : TargetFixture {
  void SetUp() override { initializeTargetFeaturesOnce(0x44021400); }
};
} // namespace

TEST_F(RegisterBudgetTest, StrictestKernelDecides) {
  TM->CompileOpts.Program.Language = Language_OpenCL;
  TM->CompileOpts.Program.Shader = Shader_Kernel;
  const auto GetBudget = [&] {
    unsigned Budget = 0;
    setRegBudget(*MF, Budget);
    return Budget;
  };
  Function &F = MF->getFunction();
  NamedMDNode *Kernels = M.getOrInsertNamedMetadata("opencl.kernels");
  Kernels->addOperand(MDNode::get(Context, ConstantAsMetadata::get(&F)));
  TM->Functions.addCallGraphInfo(F, nullptr);
  EXPECT_EQ(GetBudget(), 0u);
  // Without a barrier not all waves of a work-group have to be resident.
  TM->Functions.set_function_attribute(&F, FuncRegPerItem, 12);
  // Without a barrier the budget is four times the 12 registers per item; with one it is the 12
  // itself.
  EXPECT_EQ(GetBudget(), 48u);
  TM->Functions.note(F, FuncHasBarrier);
  EXPECT_EQ(GetBudget(), 12u);
}

TEST_F(RegisterBudgetTest, CallsNeedSplitPools) {
  TM->CompileOpts.Program.Language = Language_OpenCL;
  TM->CompileOpts.Program.Shader = Shader_Kernel;
  TM->CompileOpts.EnableSinglePool = true;
  Function &F = MF->getFunction();
  // Without a block F would be a mere declaration.
  ReturnInst::Create(Context, BasicBlock::Create(Context, "", &F));
  EXPECT_FALSE(tryEnableSinglePool(*TM, M)); // a function that is no kernel
  // The first attempt has settled the mode, so it is reset before the next one.
  TM->setRegFileMode(RegFile_Undecided);
  F.setName("__kstr_preallocRegisterFunc");
  EXPECT_TRUE(tryEnableSinglePool(*TM, M));
}
