#include "IR/KContext.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Support/raw_ostream.h"
#include <gtest/gtest.h>
#include <thread>

using namespace llvm;

TEST(KContext, ErrorsGoToTheStreamAndAreCounted) {
  KContext C;
  std::string Text;
  raw_string_ostream Stream(Text);
  C.setDiagnosticStream(Stream);
  C.emitError("no such thing");
  EXPECT_EQ(Stream.str(), "error: no such thing\n");
  EXPECT_EQ(C.getNumErrors(), 1u);
}

TEST(KContext, TargetData) {
  KContext C;
  C.setTargetData("k610v1", /*UseHostMath=*/true);
  EXPECT_FALSE(C.hasTargetSpecificMath());
  C.setTargetData("k610v1", /*UseHostMath=*/false);
  EXPECT_TRUE(C.hasTargetSpecificMath());
  C.setTargetData("k610v1", /*UseHostMath=*/true);
  EXPECT_TRUE(C.hasTargetSpecificMath());
  C.setTargetData("armv7", /*UseHostMath=*/false);
  EXPECT_FALSE(C.hasTargetSpecificMath());
}

TEST(KContext, CurrentContextIsPerThread) {
  KContext C;
  setOurGlobalContext(&C);
  EXPECT_EQ(getGlobalContextIfAvailable(), &C);
  std::thread([] { EXPECT_EQ(getGlobalContextIfAvailable(), nullptr); }).join();
  setOurGlobalContext(nullptr);
}

TEST(KContext, OwnedObjectsOutliveTheModules) {
  static unsigned Deleted, DeletedAfterModule;
  auto Delete = [](void *Object) {
    auto *Global = static_cast<WeakVH *>(Object);
    ++Deleted;
    DeletedAfterModule += !*Global;
    delete Global;
  };
  {
    KContext C;
    auto *M = new Module("owned by the context", C);
    for (const char *Name : {"first", "second"})
      C.setManagedPointer(
          ManagedPointerIds::AttributeWordsId,
          new WeakVH(M->getOrInsertGlobal(Name, Type::getInt8Ty(C))), Delete);
    EXPECT_EQ(Deleted, 1u);
  }
  EXPECT_EQ(Deleted, 2u);
  EXPECT_EQ(DeletedAfterModule, 1u);
}
