/*
 * Takes one OpenCL kernel through compilation, link-time steps and code generation while a
 * listener turns a late pass registration into a test failure. The listener is added after the
 * clanglib object exists, so passes registered by its construction don't count. The steps share
 * the context that the compiler owns, which is also set as the global one.
 */
#include "llvm/PassRegistry.h"
#include "Driver/Bitcode.h"
#include "Driver/Instance.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/PassInfo.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"

using namespace clang;
using namespace llvm;

// A pass that registers itself during a request locks the registry. If an
// internal error ended the request at that point, it would remain locked.
TEST(PassRegistry, NoRequestChangesIt) {
  struct : PassRegistrationListener {
    void passRegistered(const PassInfo *Info) override {
      ADD_FAILURE() << Info->getPassArgument().str()
                    << " is missing in KGPU::initializePasses()";
    }
  } Listener;
  clanglib Compiler;
  PassRegistry::getPassRegistry()->addRegistrationListener(&Listener);

  constexpr E_KGPU_ASICCHIPID Chip = 0x44021400;
  ASSERT_TRUE(initializeTargetFeaturesOnce(Chip));
  Compiler.Context = std::make_unique<KContext>();
  setOurGlobalContext(Compiler.Context.get());
  std::string Text;
  raw_string_ostream Log(Text);
  ASSERT_TRUE(Compiler.setOptions(Chip, 1, "", /*IsLink=*/false, Log));
  SmallVector<char, 0> Bitcode;
  ASSERT_EQ(
      Compiler.CompileCL(
          {"kernel void k(global long4 *p) { *p /= 3; }", "k.cl"}, Bitcode),
      clanglib::Success)
      << Log.str();
  auto M = cantFail(
      readBitcode({Bitcode.data(), Bitcode.size()}, *Compiler.Context));
  Compiler.PostLinkTimeOptimize(*M);
  Compiler.MinLinkCLRuntime(*M);
  // Starts as null so that delete[] does nothing if Codegen sets no object.
  char *Object = nullptr;
  unsigned Size;
  EXPECT_EQ(Compiler.Codegen(*M, Object, Size), clanglib::Success) << Log.str();
  delete[] Object;
  // The registry outlives this function and holds a pointer to Listener, a local object.
  PassRegistry::getPassRegistry()->removeRegistrationListener(&Listener);
  Compiler.releaseCLRuntime();
  setOurGlobalContext(nullptr);
}
