//===- TargetFixture.h - Fixture with a machine function --------*- C++ -*-===//

#ifndef KCLC_TEST_CODEGENTARGET_TARGETFIXTURE_H
#define KCLC_TEST_CODEGENTARGET_TARGETFIXTURE_H

#include "CodeGen/Target/KGPUTargetMachine.h"
#include "IR/KContext.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Module.h"
#include "llvm/MC/TargetRegistry.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

namespace llvm {

// Gives each test a target machine, a module and a void function "f" with one empty block, to
// which build() appends. GoogleTest makes a new object for each test, so changed options, modes
// and instructions don't leak into the next one.
class TargetFixture : public testing::Test {
protected:
  TargetFixture() {
    // The target has to be registered before the lookup, which finds nothing otherwise.
    LLVMInitializePavixTargetInfo();
    LLVMInitializePavixTargetMC();
    Triple TT("kgpu_64");
    std::string Error;
    const Target *T = TargetRegistry::lookupTarget("kgpu_64", TT, Error);
    TM.reset(static_cast<KGPUTargetMachine *>(T->createTargetMachine(
        TT.str(), "mk5_64", "", TargetOptions(), None, None)));
    // LLVM requires a layout that is compatible with the target when the machine function is
    // created below.
    M.setDataLayout(TM->createDataLayout());
    MMI = std::make_unique<MachineModuleInfo>(TM.get());
    Function *F =
        Function::Create(FunctionType::get(Type::getVoidTy(Context), false),
                         GlobalValue::ExternalLinkage, "f", M);
    MF = &MMI->getOrCreateMachineFunction(*F);
    TII = MF->getSubtarget<KGPUSubtarget>().getInstrInfo();
    // This only allocates the block; push_back makes it part of the function.
    MBB = MF->CreateMachineBasicBlock();
    MF->push_back(MBB);
  }

  /// Parses the IR of an OpenCL module for the target.
  std::unique_ptr<Module> parseModule(const Twine &Text) {
    SMDiagnostic Error;
    std::unique_ptr<Module> Parsed =
        parseAssemblyString(("@__kstr_gShaderLang = constant <4 x i32> "
                             "<i32 7, i32 7, i32 0, i32 0>\n" +
                             Text)
                                .str(),
                            Error, Context);
    // A parse error is reported here but doesn't end the test. The caller gets null and has to
    // check it.
    EXPECT_TRUE(Parsed) << Error.getMessage().str();
    if (Parsed)
      Parsed->setDataLayout(TM->createDataLayout());
    return Parsed;
  }

  // Operands are taken as given, in machine operand order with the modifier word last. The block
  // owns the instruction.
  MachineInstr &build(unsigned Opcode, ArrayRef<MachineOperand> Operands) {
    return *BuildMI(MBB, DebugLoc(), TII->get(Opcode)).add(Operands);
  }
  static MachineOperand def(Register R) {
    return MachineOperand::CreateReg(R, /*isDef=*/true);
  }
  static MachineOperand use(Register R) {
    return MachineOperand::CreateReg(R, /*isDef=*/false);
  }
  static MachineOperand imm(int64_t Value) {
    return MachineOperand::CreateImm(Value);
  }

  // Members are destroyed in reverse order, so the context outlives the module and the target
  // machine outlives MMI, which points to it.
  KContext Context;
  Module M{"m", Context};
  std::unique_ptr<KGPUTargetMachine> TM;
  std::unique_ptr<MachineModuleInfo> MMI;
  MachineFunction *MF;
  const KGPUInstrInfo *TII;
  MachineBasicBlock *MBB;
};

} // namespace llvm

#endif // KCLC_TEST_CODEGENTARGET_TARGETFIXTURE_H
