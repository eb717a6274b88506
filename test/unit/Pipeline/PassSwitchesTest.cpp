#include "Pipeline/PassSwitches.h"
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
