#include "Pipeline/PassSwitches.h"
#include "Pipeline/InitializePasses.h"
#include "llvm/ADT/StringSet.h"
#include "llvm/Pass.h"
#include "llvm/PassRegistry.h"
#include "gtest/gtest.h"
#include <unistd.h>

using namespace llvm;

/// A thread of the application may fork while requests look for passes, with
/// the registry locked.
TEST(PassSwitches, ChildrenFindTheRegistryLocked) {
  struct Reader : PassRegistrationListener {
    void passEnumerate(const PassInfo *) override {
      alarm(20);
      KGPU::declarePassSwitches();
      _exit(0);
    }
  };
  const auto Run = [] {
    Reader R;
    PassRegistry::getPassRegistry()->enumerateWith(&R);
  };
  EXPECT_EXIT(Run(), testing::ExitedWithCode(0), "");
}

/// If two passes or steps had the same name, options would apply to one of them
/// only.
TEST(PassSwitches, NamesOfPassesDiffer) {
  struct Names : PassRegistrationListener {
    StringSet<> Found;
    void passEnumerate(const PassInfo *Info) override {
      if (!Info->isAnalysisGroup())
        EXPECT_TRUE(Found.insert(Info->getPassArgument()).second)
            << Info->getPassArgument().str();
    }
  };
  PassRegistry &Registry = *PassRegistry::getPassRegistry();
  KGPU::initializePasses(Registry);
  Names N;
  Registry.enumerateWith(&N);
}
