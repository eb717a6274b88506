//===- kclc-llc.cpp - Run the code generator or single passes -------------===//
//
// Reads IR or MIR, runs the code generator, and writes the machine code as MIR.
// -S writes assembly text, -filetype=obj an ELF object for tools that read
// symbols and line tables.
//
//   kclc-llc -stop-before=kgpu-pre-emit kernel.ll > function.mir
//   kclc-llc -run-pass=kgpu-pre-emit,kgpu-safe-mode-nop function.mir
//
// Dumps don't contain the state of the target machine, such as the allocation
// of constant registers. To reproduce what the code generator does in the
// library, compile the output of -print-before=kgpu-global-packing with
// -linked. With -stop-before, this writes the input of a single pass.
//
// -print-state prints the state of the target machine after the passes, as
// comments before the machine code. -start-before, -start-after, -stop-before,
// -stop-after and -verify-machineinstrs work as in LLVM's llc. The target is
// that of the module's triple, by default the 32-bit one.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetTriple.h"
#include "ChipOption.h"
#include "CodeGen/Select/KGPUInstructionSelector.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CommandLine.h"
#include "Driver/Options/CompileOptionDerivation.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KContext.h"
#include "Pipeline/InitializePasses.h"
#include "Pipeline/KGPUPassConfig.h"
#include "Pipeline/PassList.h"
#include "Pipeline/PassNames.h"
#include "Pipeline/PassSwitches.h"
#include "Pipeline/RequestPipelines.h"
#include "Support/Recovery.h"
#include "Testing/GraphSelector.h"
#include "Testing/Text/KGPUAsmParser.h"
#include "Testing/Text/KGPUAsmPrinter.h"
#include "Testing/Text/KGPUObjectLayer.h"
#include "llvm/CodeGen/MIRParser/MIRParser.h"
#include "llvm/CodeGen/MIRPrinter.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IRReader/IRReader.h"
#include "llvm/MC/TargetRegistry.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/SourceMgr.h"
#include "llvm/Support/WithColor.h"

using namespace llvm;

static cl::opt<std::string> InputFile(cl::Positional, cl::init("-"),
                                      cl::desc("<IR or .mir file>"));
static cl::list<std::string> PassNames("run-pass", cl::CommaSeparated,
                                       cl::desc("Run only these passes"));
static ChipOption Chip("chip", cl::init(0x44021400),
                       cl::desc("Name or number of the chip to compile for"));
static cl::opt<std::string> TripleText("mtriple",
                                       cl::desc("Override the target triple"));
static LevelOption OptLevel("O", cl::Prefix, cl::init(2),
                            cl::desc("Optimisation level, 0 to 3"));

static cl::opt<bool> PrintState("print-state",
                                cl::desc("Print the module's shared state"));

enum class OutputKind { MIR, Assembly, Object };
static cl::opt<OutputKind>
    FileType("filetype", cl::desc("Output format"),
             cl::values(clEnumValN(OutputKind::MIR, "mir", "machine code"),
                        clEnumValN(OutputKind::Assembly, "asm", "text"),
                        clEnumValN(OutputKind::Object, "obj", "ELF object")));
static cl::opt<bool> PrintAssembly("S", cl::desc("The same as -filetype=asm"));

static cl::opt<bool>
    Linked("linked", cl::desc("The input is a linked program: run the code "
                              "generator's IR passes first"));

// Options of the code generator that the library's driver sets.
static cl::opt<bool> AliasTP("alias-tp",
                             cl::desc("Allow aliased operands of samples"));
static cl::opt<bool>
    Evacuate("evacuate",
             cl::desc("Move computations out of regions of high register "
                      "pressure"));
static cl::opt<bool>
    SinglePool("single-pool",
               cl::desc("Half registers share the storage of full ones"));
static cl::opt<bool> NewerRules(
    "newer-rules",
    cl::desc("Use the newer wave size rules of shaders (option 90)"));
static cl::opt<bool> Predication("predication",
                                 cl::desc("Predicate short branches"));

static ChoiceOption<1, 2>
    Selector("enable-kgpu-isel", cl::init(1),
             cl::desc("2: select instructions by SelectionDAG"));

[[noreturn]] static void fail(const Twine &Message) {
  WithColor::error(errs(), "kclc-llc") << Message << '\n';
  exit(1);
}

static std::unique_ptr<KGPUTargetMachine> makeTargetMachine(const Triple &TT) {
  LLVMInitializePavixTargetInfo();
  LLVMInitializePavixTargetMC();
  LLVMInitializePavixAsmPrinter();
  LLVMInitializePavixAsmParser();
  LLVMInitializePavixObjectLayer();
  StringRef Name = is64BitGPUTriple(TT) || TT.getArchName() == "kgpu_64"
                       ? "kgpu_64"
                       : "kgpu";
  Triple Unused;
  std::string Error;
  const Target *T = TargetRegistry::lookupTarget(Name.str(), Unused, Error);
  return std::unique_ptr<KGPUTargetMachine>(static_cast<KGPUTargetMachine *>(
      T->createTargetMachine(TT.str(), Name, "", TargetOptions(), None, None,
                             CodeGenOpt::Level(unsigned(OptLevel)))));
}

static void printState(const KGPUTargetMachine &TM, const Module &M,
                       const MachineModuleInfo &MMI, raw_ostream &OS) {
  const TargetRegisterInfo *TRI = TM.getRegisterInfo();
  for (const GlobalVariable &G : M.globals())
    if (unsigned Address = TM.Records.getLocalAddr(G); Address != ~0u)
      OS << "# @" << G.getName() << " local address " << Address << '\n';
  for (auto *I = TM.Globals.getGregListBegin();
       I != TM.Globals.getGregListEnd(); ++I)
    OS << "# @" << I->Global->getName() << " kind " << I->Kind << ", "
       << I->NumComponents << " registers from "
       << printReg(I->BasePhysReg, TRI)
       << (I->ByReference ? ", by reference\n" : "\n");
  for (const Function &F : M) {
    const MachineFunction *MF = MMI.getMachineFunction(F);
    if (!MF)
      continue;
    OS << "# " << F.getName() << ": local memory "
       << TM.Kernels.get_total_local_size(F.getName());
    for (unsigned Kind = 0; Kind < KGPU::NumFuncAttrs; ++Kind)
      if (int Value =
              TM.Functions.get_function_attribute(&F, KGPU::KGPUFuncAttr(Kind)))
        OS << ", attribute " << Kind << " = " << Value;
    OS << '\n';
    const auto Preserved = TM.PreservedRegisters.find(&F);
    if (Preserved != TM.PreservedRegisters.end()) {
      OS << "# " << F.getName() << " changes";
      for (unsigned Reg = 1; Reg < TRI->getNumRegs(); ++Reg)
        if (MachineOperand::clobbersPhysReg(Preserved->second.data(), Reg))
          OS << ' ' << printReg(Reg, TRI);
      OS << '\n';
    }
    KGPU::ParmVal Parm;
    for (int I = 0;
         I < TM.Kernels.getNoOfParms(*MF) && TM.Kernels.getParm(*MF, I, Parm);
         ++I) {
      OS << "# " << F.getName() << '(' << Parm.Name << "): ";
      if (Parm.Kind == KGPU::ParmVal::Ordinary)
        OS << printReg(Parm.Location, TRI);
      else
        OS << "slot " << Parm.Location;
      OS << ", " << Parm.NumComponents << " registers, passed " << Parm.PassType
         << '\n';
    }
  }
}

static void addPasses(KGPUTargetMachine &TM, legacy::PassManager &Passes,
                      MachineModuleInfoWrapperPass *MMI, bool FromMIR) {
  if (PassNames.empty())
    return KGPU::addCodeGenPasses(TM, Passes, MMI, FromMIR);
  Passes.add(new KGPUPassConfig(TM, Passes));
  Passes.add(MMI);
  for (const std::string &Name : PassNames) {
    const PassInfo *Info =
        PassRegistry::getPassRegistry()->getPassInfo(StringRef(Name));
    if (!Info || !Info->getNormalCtor())
      fail("no pass is called '" + Name + "'");
    Passes.add(Info->createPass());
    Passes.add(createMachineVerifierPass("After " + Name));
  }
}

/// Runs the IR passes that precede the code generator in the library.
static void prepareLinked(Module &M, KGPUTargetMachine &TM) {
  BackEndOptions Options = BackEndOptions::forKernels();
  Options[OPT_OPT_LEVEL] = OptLevel;
  setPrePipelineCompileOptions(M, Options, TM.CompileOpts);
  KGPU::CodeGenIROptions IROptions;
  IROptions.Optimize = OptLevel;
  IROptions.InitializeUndef = OptLevel != 0;
  IROptions.readModule(M, TM.CompileOpts);
  ModulePasses([&](PassList &Passes) {
    KGPU::addCodeGenIRPasses(Passes, TM, IROptions);
  }).run(M);
}

static void compile(KContext &Context) {
  std::unique_ptr<Module> M;
  std::unique_ptr<MIRParser> Parser;
  SMDiagnostic Error;
  if (StringRef(InputFile).endswith(".mir")) {
    Parser = createMIRParserFromFile(InputFile, Error, Context);
    if (Parser)
      M = Parser->parseIRModule();
  } else {
    M = parseIRFile(InputFile, Error, Context);
  }
  if (!M) {
    Error.print("kclc-llc", errs());
    fail("cannot read the input");
  }
  KGPU::upgradeIntrinsicAttributes(*M);
  if (!TripleText.empty())
    M->setTargetTriple(TripleText);
  Context.setTargetData(M->getTargetTriple(), /*UseHostMath=*/false);

  auto TM = makeTargetMachine(Triple(M->getTargetTriple()));
  M->setDataLayout(TM->createDataLayout());
  TM->CompileOpts.init(*M, Chip);
  TM->CompileOpts.EnableAliasTP = AliasTP;
  TM->CompileOpts.EvacuatesLiveRanges |= Evacuate;
  TM->CompileOpts.ForceSinglePool = SinglePool;
  TM->CompileOpts.PredicationFlag = Predication;
  TM->CompileOpts.EnableBalancing |= NewerRules;
  if (Linked)
    prepareLinked(*M, *TM);

  auto *MMI = new MachineModuleInfoWrapperPass(TM.get());
  if (Parser && Parser->parseMachineFunctions(*M, MMI->getMMI()))
    fail("cannot read the machine functions");
  legacy::PassManager Passes;
  addPasses(*TM, Passes, MMI, Parser != nullptr);
  SmallString<0> Text;
  raw_svector_ostream OS(Text);
  if (PrintAssembly)
    FileType = OutputKind::Assembly;
  if (FileType == OutputKind::MIR)
    Passes.add(createPrintMIRPass(OS));
  else if (TM->addAsmPrinter(Passes, OS, nullptr,
                             FileType == OutputKind::Object ? CGFT_ObjectFile
                                                            : CGFT_AssemblyFile,
                             MMI->getMMI().getContext()))
    fail("the target has no assembly printer");
  Passes.run(*M);
  if (TM->getCompileStatus() == LLC_OutOfRegisters)
    fail("run out of registers");
  if (PrintState)
    printState(*TM, *M, MMI->getMMI(), outs());
  outs() << Text;
}

int main(int argc, char **argv) {
  KGPU::initializePasses(*PassRegistry::getPassRegistry());
  KGPU::declarePassSwitches();
  parseCommandLine(argc, argv);
  KGPU::warnOfUnknownPasses(errs());
  if (!initializeTargetFeaturesOnce(Chip))
    fail("unknown chip");
  if (Selector == 2)
    InstructionSelectorOverride = createKGPUISelDag;
  sys::installFatalErrorHandler();
  KContext Context;
  setOurGlobalContext(&Context);
  std::string Reason;
  if (!sys::runRecoverable(
          [&] { compile(Context); },
          [&] { Reason = sys::Exceptions::get_currthrd_SETJMP_reason(); }))
    fail(Reason);
  return Context.getNumErrors() != 0;
}
