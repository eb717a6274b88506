//===- PassListTest.cpp - Pass managers that serve many programs ----------===//

#include "Pipeline/PassList.h"
#include "../CodeGen/Target/TargetFixture.h"
#include "Chip/TargetFeatures.h"
#include "Pipeline/InitializePasses.h"
#include "Pipeline/RequestPipelines.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace {
struct PassListTest : TargetFixture {
  void SetUp() override {
    initializeTargetFeaturesOnce(0x44021400);
    KGPU::initializePasses(*PassRegistry::getPassRegistry());
  }
};
} // namespace

// Another thread may use the pass manager while this one deletes the module,
// and the handles on an instruction are a list without a lock.
TEST_F(PassListTest, KeepsNoHandlesOnInstructions) {
  const std::unique_ptr<Module> Parsed = parseModule(R"(
    define void @sums(i32 addrspace(1)* %p, i32 %a, i32 %b, i32 %c) {
      %ab = add i32 %a, %b
      %abc = add i32 %ab, %c
      %ac = add i32 %a, %c
      %acb = mul i32 %ac, %b
      %q = getelementptr i32, i32 addrspace(1)* %p, i32 %abc
      store i32 %acb, i32 addrspace(1)* %q
      ret void
    })");
  KGPU::CodeGenIROptions Options{};
  Options.Optimize = 2;
  Options.IsKernel = true;
  Options.AllowLSR = true;
  ModulePasses Passes(
      [&](PassList &List) { KGPU::addCodeGenIRPasses(List, *TM, Options); });
  Passes.run(*Parsed);
  for (const Instruction &I : instructions(Parsed->getFunction("sums")))
    EXPECT_FALSE(I.hasValueHandle()) << I.getOpcodeName();
}
