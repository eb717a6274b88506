/*
 * Tests the state that code generation keeps for a module: records of global registers, attributes
 * of functions, addresses in local memory, and options. A test parses a little IR, feeds facts
 * about its functions and globals to the state and reads them back, often by another key or from
 * another function than the one they were given for. Where an operation must be refused, it runs
 * inside sys::runRecoverable, which turns the fatal error into a false result.
 */
#include "CodeGen/State/ModuleState.h"
#include "Chip/TargetFeatures.h"
#include "IR/KContext.h"
#include "Support/Recovery.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

using namespace llvm;
using namespace llvm::KGPU;

namespace {
// GoogleTest makes a new fixture for each test, so State starts empty. The context is declared
// before the module because members are destroyed in reverse order and a module must not outlive
// its context.
struct ModuleStateTest : ::testing::Test {
  KContext C;
  std::unique_ptr<Module> M;
  KGPUModuleState State;

  // The assertion leaves only this helper, not the test that called it. It also requires the
  // return type void.
  void parse(const char *Text) {
    SMDiagnostic Error;
    M = parseAssemblyString(Text, Error, C);
    ASSERT_TRUE(M) << Error.getMessage().str();
  }
  Function &function(StringRef Name) { return *M->getFunction(Name); }
  // The second argument lets the lookup find globals with internal linkage too. The name must
  // exist, since the result is dereferenced at once.
  GlobalVariable &global(StringRef Name) {
    return *M->getGlobalVariable(Name, true);
  }
  // The register is both the key and a part of the record; the physical register is left for later
  // calls to fill in.
  void addRecord(unsigned Register, StringRef Name) {
    KGPUGregInfo Info;
    Info.Global = &global(Name);
    Info.Register = Register;
    State.Globals.addGregInfotoGregMap(Register, Info);
  }
  // Walks the list that is kept by global, not the map from registers, so it shows whether a
  // global is listed twice.
  std::vector<std::string> listed() {
    std::vector<std::string> Names;
    for (auto *I = State.Globals.getGregListBegin();
         I != State.Globals.getGregListEnd(); ++I)
      Names.push_back(I->Global->getName().str());
    return Names;
  }
};
using Names = std::vector<std::string>;
} // namespace

TEST_F(ModuleStateTest, GlobalRegisterRecordsExistTwice) {
  parse("@a = external global i32\n@b = external global i32\n"
        "@c = external global i32");
  addRecord(100, "a");
  addRecord(101, "b");
  addRecord(102, "c");
  addRecord(103, "a"); // The same global in another register.
  // Four registers were added, but the list has a single entry for "a".
  EXPECT_EQ(listed(), (Names{"a", "b", "c"}));

  // Later physical registers are ignored.
  KGPUGregInfo Info;
  State.Globals.addBasePhysRegtoGregMap(102, 300);
  // The first call went by register and the second by global, yet they mean the same record, so
  // 300 stays.
  State.Globals.addBasePhysRegtoGregMap(&global("c"), 301);
  ASSERT_TRUE(State.Globals.getGregInfofromGregMapWithVR(102, Info));
  EXPECT_EQ(Info.BasePhysReg, 300u);
  // Here the physical register is given by global and must be found through the virtual register
  // 101.
  State.Globals.addBasePhysRegtoGregMap(&global("b"), 302);
  ASSERT_TRUE(State.Globals.getGregInfofromGregMapWithVR(101, Info));
  EXPECT_EQ(Info.BasePhysReg, 302u);

  // Clearing drops the lookup by virtual register, while the record by global keeps its physical
  // register.
  State.Globals.clearMap(); // For the next function.
  EXPECT_FALSE(State.Globals.getGregInfofromGregMapWithVR(101, Info));
  ASSERT_TRUE(State.Globals.getGregInfofromGregMap(&global("b"), Info));
  EXPECT_EQ(Info.BasePhysReg, 302u);
}

TEST_F(ModuleStateTest, SizesOfGlobals) {
  parse(R"(target datalayout = "e-p:32:32-p1:64:64"
    @bit = global i1 0
    @odd = global i24 0
    @float = global float 0.0
    @near = global i8* null
    @far = global i8 addrspace(1)* null
    @struct = global {i8, i32} zeroinitializer
    @vector = global <3 x i32> zeroinitializer)");
  // Scalars count their whole bytes, so i1 gives 0 and i24 gives 3. The pointers follow the layout
  // string. The struct includes three bytes of padding, and the vector's 12 bytes are rounded up
  // to 16.
  std::pair<const char *, unsigned> Sizes[] = {
      {"bit", 0}, {"odd", 3},    {"float", 4},  {"near", 4},
      {"far", 8}, {"struct", 8}, {"vector", 16}};
  for (auto [Name, Size] : Sizes)
    EXPECT_EQ(GlobalRegisters::getGlobalValueSize(global(Name)), Size) << Name;
}

static const char *TwoKernels = R"(
  define void @k1() { ret void }
  define void @k2() { ret void }
  define void @callee() { ret void }
  !opencl.kernels = !{!0, !1}
  !0 = !{void ()* @k1}
  !1 = !{void ()* @k2})";

TEST_F(ModuleStateTest, FactsReachTheCallingKernels) {
  parse(TwoKernels);
  Function &K1 = function("k1"), &K2 = function("k2"), &F = function("callee");
  auto Get = [&](Function &G, KGPUFuncAttr Kind) {
    return State.Functions.get_function_attribute(&G, Kind);
  };
  // A function that is not registered answers with a fixed 1024, and facts noted for it are
  // dropped, as the next check shows.
  EXPECT_EQ(Get(K1, FuncWorkGroupSize), 1024); // Unregistered.
  State.Functions.note(K1, FuncUsesPipes);
  EXPECT_EQ(Get(K1, FuncUsesPipes), 0);

  // A null caller registers the function without one, as for a kernel. The callee is then added
  // once for each kernel that calls it.
  State.Functions.addCallGraphInfo(K1, nullptr);
  State.Functions.addCallGraphInfo(K2, nullptr);
  State.Functions.addCallGraphInfo(F, &K1);
  State.Functions.addCallGraphInfo(F, &K2);
  EXPECT_EQ(Get(K1, FuncWorkGroupSize), 1);
  EXPECT_EQ(Get(F, FuncWorkGroupSize), 0);
  std::set<Function *> Kernels;
  State.Functions.getAllCallingKernels(F, Kernels);
  EXPECT_EQ(Kernels, (std::set<Function *>{&K1, &K2}));
  // Having callers does not make a function its own caller.
  EXPECT_FALSE(State.Functions.doesCallerExist(F, &F));

  // A fact noted for the callee is kept at its kernels and not at the callee itself. Setting an
  // attribute on a single kernel, as for K2 below, leaves the other one alone.
  State.Functions.note(F, FuncUsesPipes);
  State.Functions.set_function_attribute(&F, FuncUseWmm, 1);
  State.Functions.set_function_attribute(&K2, FuncUseWmm, 0);
  EXPECT_EQ(Get(F, FuncUsesPipes), 0);
  for (Function *K : Kernels)
    EXPECT_EQ(Get(*K, FuncUsesPipes), 1);
  EXPECT_EQ(Get(K1, FuncUseWmm), 1);
  EXPECT_EQ(Get(K2, FuncUseWmm), 0);

  // -1 stands for a footprint that is not set. Afterwards the larger value wins: the callee's 8
  // does not lower the 10 of K1, but becomes the value of K2.
  EXPECT_EQ(Get(K1, FuncRegFootprint), -1);
  State.Functions.set_function_attribute(&K1, FuncRegFootprint, 10);
  State.Functions.set_function_attribute(&F, FuncRegFootprint, 8);
  EXPECT_EQ(Get(K1, FuncRegFootprint), 10);
  EXPECT_EQ(Get(K2, FuncRegFootprint), 8);

  // The per-wave layout stays with the callee, while the per-fiber layout is passed on to its
  // kernels.
  State.Functions.set_function_attribute(&F, FuncPrivMemLayout,
                                         PrivMem_PerWave);
  EXPECT_EQ(Get(F, FuncPrivMemLayout), PrivMem_PerWave);
  EXPECT_EQ(Get(K1, FuncPrivMemLayout), PrivMem_Undecided);
  State.Functions.set_function_attribute(&F, FuncPrivMemLayout,
                                         PrivMem_PerFiber);
  EXPECT_EQ(Get(K1, FuncPrivMemLayout), PrivMem_PerFiber);

  auto Fails = [&](Function &G, KGPUFuncAttr Kind) {
    return !sys::runRecoverable(
        [&] { State.Functions.set_function_attribute(&G, Kind, 1); });
  };
  // The first is refused for a callee, the second is a reserved attribute, and the third is the
  // end of the enumeration.
  EXPECT_TRUE(Fails(F, FuncHasYield));
  EXPECT_TRUE(Fails(K1, FuncReserved17));
  EXPECT_TRUE(Fails(K1, NumFuncAttrs));
}

TEST_F(ModuleStateTest, PrivateMemoryFallsBackOnce) {
  parse(TwoKernels);
  State.Functions.addCallGraphInfo(function("k1"), nullptr);
  State.setWaveSizeModePerFiber(Wavesize_Single);
  State.setWaveSizeMode(Wavesize_Double);
  // The first fallback takes the wave size that was saved for the per-fiber mode and marks the
  // kernel.
  State.restoreToPerFiberPrivMemMode(function("k1"));
  EXPECT_EQ(State.getWaveSizeMode(), Wavesize_Single);
  EXPECT_EQ(State.Functions.get_function_attribute(&function("k1"),
                                                   FuncPrivMemLayout),
            PrivMem_PerFiber);
  State.setWaveSizeMode(Wavesize_Double);
  // The kernel already has the per-fiber layout, so a second call must leave the new wave size
  // alone.
  State.restoreToPerFiberPrivMemMode(function("k1"));
  EXPECT_EQ(State.getWaveSizeMode(), Wavesize_Double);
}

TEST_F(ModuleStateTest, LocalAddressesStayInsideLocalMemory) {
  parse("@a = addrspace(3) global [4 x i32] undef");
  // The result is false if setting the address ended in a fatal error.
  auto Fits = [&](unsigned Address) {
    return sys::runRecoverable(
        [&] { State.Records.setLocalAddr(global("a"), Address); });
  };
  initializeTargetFeaturesOnce(0);
  // ~0u means that the global has no address yet.
  EXPECT_EQ(State.Records.getLocalAddr(global("a")), ~0u);
  // The array has 16 bytes, so at 32752 it ends exactly at 32768, and one byte further it no
  // longer fits. The other chip moves the limit up by 4096.
  EXPECT_TRUE(Fits(32752));
  EXPECT_FALSE(Fits(32753));
  initializeTargetFeaturesOnce(0x44021400);
  EXPECT_TRUE(Fits(4096 + 32752));
  EXPECT_FALSE(Fits(4096 + 32753));
  // The refused address has not replaced the last good one.
  EXPECT_EQ(State.Records.getLocalAddr(global("a")), 4096u + 32752);
}

TEST_F(ModuleStateTest, OptionsFollowTheChip) {
  initializeTargetFeaturesOnce(0x44021400);
  parse(
      "@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>");
  State.CompileOpts.init(*M, 0x44021400);
  EXPECT_TRUE(State.CompileOpts.EnableUPPF);
  // The parser takes the first entry as the program name, so the option comes second.
  const char *Arguments[] = {"", "-uppf-enable=0"};
  cl::ParseCommandLineOptions(2, Arguments);
  State.CompileOpts.init(*M, 0x44021400);
  // Options are global to the process, so the switch is taken back for later tests. init has
  // already copied its value.
  cl::ResetAllOptionOccurrences();
  EXPECT_FALSE(State.CompileOpts.EnableUPPF);
}
