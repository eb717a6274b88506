/*
 * Turns the text of a module into a program object, links that to an executable and launches its
 * kernel "k" on the model machine. runKernel drives this: it sets up the target once for the
 * process, calls generateCode, and hands the object to the program builder and the result to the
 * launcher. A compilation gets its own context, module and target machine. Errors come back as
 * text from whichever step failed first, and an empty string means success.
 */
#include "RunFixture.h"
#include "Chip/TargetFeatures.h"
#include "Chip/TargetTriple.h"
#include "CodeGen/Encode/ModuleEncoder.h"
#include "CodeGen/Prepare/PreparePasses.h"
#include "CodeGen/Select/KGPUInstructionSelector.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KContext.h"
#include "Pipeline/InitializePasses.h"
#include "Pipeline/KGPUPassConfig.h"
#include "Program/ProgramBuilder.h"
#include "Program/ProgramRecord.h"
#include "Support/Recovery.h"
#include "Testing/GraphSelector.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "llvm/MC/TargetRegistry.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/SourceMgr.h"

using namespace llvm;

/// The tests are repeated for other chips, which need other instructions.
static unsigned getChip() {
  // Base 0 lets the variable hold a decimal number or a hexadecimal one with 0x. Text that is no
  // number gives chip 0.
  const char *Other = getenv("KCLC_TEST_CHIP");
  return Other ? strtoul(Other, nullptr, 0) : 0x44021400;
}

// The lookup goes by name, so the targets must have been registered before, which runKernel does
// first. The caller owns the machine.
static std::unique_ptr<KGPUTargetMachine> makeTargetMachine(bool Is64Bit) {
  const char *Name = Is64Bit ? "kgpu_64" : "kgpu";
  Triple Unused;
  std::string Error;
  const Target *T = TargetRegistry::lookupTarget(Name, Unused, Error);
  return std::unique_ptr<KGPUTargetMachine>(
      static_cast<KGPUTargetMachine *>(T->createTargetMachine(
          Name, Name, "", TargetOptions(), None, None, CodeGenOpt::Default)));
}

/// Assigns a slot to the address of each constant table, like the literal
/// lowering.
static void placeTables(const Module &M, KGPUTargetMachine &TM, bool Is64Bit) {
  // A table takes one address word or two, but slots are always four components apart. If the
  // first argument was at 16, two tables get 16 and 20.
  unsigned Words = Is64Bit ? 2 : 1, Component = TM.Constants.getFirstArgument();
  for (const GlobalVariable &G : M.globals())
    if (G.getAddressSpace() == CONSTANT_ADDR_SPACE) {
      TM.Records.addPromotedConstantsInfo(
          &G, {Words, /*ByReference=*/true, 0, Component});
      Component += 4;
    }
  // The kernel's arguments start after the tables, so this has to happen before any pass assigns
  // them places.
  TM.Constants.setFirstArgument(Component);
}

/// Compiles a module to a program object.
static std::string generateCode(StringRef IR, bool Is64Bit, char *&Object,
                                unsigned &Size) {
  KContext Context;
  setOurGlobalContext(&Context);
  SMDiagnostic Problem;
  // The added global takes one line of its own, so line numbers in parser messages are one higher
  // than in the caller's text.
  std::string Text = "@__kstr_gShaderLang = weak constant <4 x i32> "
                     "<i32 7, i32 7, i32 0, i32 0>\n" +
                     IR.str();
  std::unique_ptr<Module> M = parseAssemblyString(Text, Problem, Context);
  if (!M)
    return Problem.getMessage().str() + " in line " +
           std::to_string(Problem.getLineNo());
  KGPU::upgradeIntrinsicAttributes(*M);
  std::unique_ptr<KGPUTargetMachine> TM = makeTargetMachine(Is64Bit);
  // The IR of the tests names no triple or layout. The machine's layout brings the pointer width,
  // which the passes need for sizes and offsets.
  M->setTargetTriple(TM->getTargetTriple().str());
  M->setDataLayout(TM->createDataLayout());
  TM->CompileOpts.init(*M, getChip());
  placeTables(*M, *TM, Is64Bit);
  std::string Reason;
  auto Run = [&] {
    legacy::PassManager Passes;
    Passes.add(createKGPUCallGraphSCCPass(TM.get()));
    Passes.add(createBuiltinLocalMemoryPass());
    KGPU::addCodeGenPasses(*TM, Passes,
                           new MachineModuleInfoWrapperPass(TM.get()));
    Passes.add(createKGPUModuleEncoder(*TM, {}, Object, Size));
    Passes.run(*M);
  };
  // A fatal error in a pass comes back here and becomes a message, so one broken kernel does not
  // end the whole test program.
  if (!sys::runRecoverable(
          Run, [&] { Reason = sys::Exceptions::get_currthrd_SETJMP_reason(); }))
    return "internal error: " + Reason;
  return "";
}

std::string llvm::runKernel(StringRef IR, unsigned Items,
                            std::vector<model::HostArgument> &Arguments,
                            bool Is64Bit) {
  // A static initializer runs once, on the first call, and before generateCode looks up a target.
  // A later change of KCLC_TEST_GRAPHS has no effect.
  static const bool Initialized = [] {
    if (getenv("KCLC_TEST_GRAPHS"))
      InstructionSelectorOverride = createKGPUISelDag;
    initializeTargetFeaturesOnce(getChip());
    LLVMInitializePavixTargetInfo();
    LLVMInitializePavixTargetMC();
    KGPU::initializePasses(*PassRegistry::getPassRegistry());
    // With this option LLVM verifies the machine code after its passes. The cast is unchecked, so
    // the type must match the option's definition in LLVM.
    cl::Option *Verify =
        cl::getRegisteredOptions().lookup("verify-machineinstrs");
    static_cast<cl::opt<cl::boolOrDefault> *>(Verify)->setValue(cl::BOU_TRUE);
    return true;
  }();
  (void)Initialized;

  char *Object = nullptr;
  unsigned Size = 0;
  std::string Problem = generateCode(IR, Is64Bit, Object, Size);
  if (!Problem.empty())
    return Problem;
  std::string Log;
  // The widths must agree with the target that generateCode chose from the same flag.
  auto Widths = Is64Bit ? KGPUPointerWidths::Device64App64
                        : KGPUPointerWidths::Device32App32;
  _cl_compiler_program *P = generateExecutableFromBinary(
      Object, Size, Log, getChip(), uint32_t(Widths),
      /*Copy=*/false, /*PrintfMetadata=*/nullptr);
  if (P->error_code)
    return "bad program object: " + Log;

  model::Launch L;
  L.Kernel = "k";
  L.Items.Global[0] = Items;
  // Eight items form one group of eight, and 128 form two groups of 64.
  L.Items.Local[0] = std::min(Items, 64u);
  L.Arguments = Arguments;
  Problem = model::launch(*P, L);
  // The caller gets the buffers back even if the launch reports a problem.
  Arguments = L.Arguments;
  cl_free_linked_program(P);
  return Problem;
}
