//===- EncodeFixture.h - Parse machine functions for encoder tests --------===//

#ifndef KCLC_TEST_CODEGENENCODE_ENCODEFIXTURE_H
#define KCLC_TEST_CODEGENENCODE_ENCODEFIXTURE_H

#include "Chip/TargetFeatures.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "IR/KContext.h"
#include "llvm/CodeGen/MIRParser/MIRParser.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/IR/Module.h"
#include "llvm/MC/TargetRegistry.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

namespace llvm {

class EncodeFixture : public testing::Test {
protected:
  EncodeFixture() {
    initializeTargetFeaturesOnce(/*ChipID=*/0x44021400);
    LLVMInitializePavixTargetInfo();
    LLVMInitializePavixTargetMC();
  }

  /// Parses the text of a .mir file.
  void parse(StringRef Text) {
    SMDiagnostic Error;
    std::unique_ptr<MIRParser> Parser =
        createMIRParser(MemoryBuffer::getMemBufferCopy(Text), Context);
    M = Parser->parseIRModule();
    ASSERT_TRUE(M);
    Triple TT(M->getTargetTriple());
    std::string Reason;
    const Target *T = TargetRegistry::lookupTarget("kgpu_64", TT, Reason);
    TM.reset(static_cast<KGPUTargetMachine *>(T->createTargetMachine(
        TT.str(), "kgpu_64", "", TargetOptions(), None, None)));
    M->setDataLayout(TM->createDataLayout());
    TM->CompileOpts.init(*M, 0x44021400);
    Machine = std::make_unique<MachineModuleInfoWrapperPass>(TM.get());
    ASSERT_FALSE(Parser->parseMachineFunctions(*M, Machine->getMMI()));
  }

  /// Parses the function "f" with \p Body as its first block, and END in the
  /// second one. With failedISel, the parser doesn't verify instructions, so
  /// that the encoder gets illegal ones.
  MachineFunction &parseBlock(const Twine &Body) {
    parse(("--- |\n  define void @f() { ret void }\n...\n"
           "---\nname: f\nfailedISel: true\nbody: |\n"
           "  bb.0:\n    successors: %bb.1\n    " +
           Body + "\n  bb.1:\n    END 1\n...\n")
              .str());
    return *Machine->getMMI().getMachineFunction(*M->getFunction("f"));
  }

  KContext Context;
  std::unique_ptr<Module> M;
  std::unique_ptr<KGPUTargetMachine> TM;
  std::unique_ptr<MachineModuleInfoWrapperPass> Machine;
};

} // namespace llvm

#endif // KCLC_TEST_CODEGENENCODE_ENCODEFIXTURE_H
