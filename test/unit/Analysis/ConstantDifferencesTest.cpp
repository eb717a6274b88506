#include "Analysis/ConstantDifferences.h"
#include "IR/KContext.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/ValueSymbolTable.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

using namespace llvm;

static std::unique_ptr<Module> parse(StringRef Body, KContext &C) {
  SMDiagnostic Error;
  auto M = parseAssemblyString(("%s = type { i32, [4 x i32] }\n"
                                "define void @f(i32* %p, %s* %q, i32 %a, "
                                "i32 %b, i1 %c) {\n" +
                                Body + "ret void\n}")
                                   .str(),
                               Error, C);
  EXPECT_TRUE(M) << Error.getMessage().str();
  return M;
}

// In each case, %y is %x plus the constant, written in another form.
TEST(ConstantDifferences, Distances) {
  const struct {
    const char *Body;
    int64_t Distance;
  } Cases[] = {
      {"%x = add i32 %a, %b\n %t = add i32 %b, 7\n %y = add i32 %t, %a\n", 7},
      {"%s = add i32 %a, 3\n %x = mul i32 %b, %a\n %t = mul i32 %s, %b\n"
       "%u = mul i32 %b, 3\n %y = sub i32 %t, %u\n",
       0},
      {"%x = shl i32 %a, 3\n %t = sub i32 %a, 2\n %y = mul i32 %t, 8\n", -16},
      {"%x = getelementptr i32, i32* %p, i32 %a\n %t = or i32 %a, 1\n"
       "%y = getelementptr i32, i32* %p, i32 %t\n",
       4},
      {"%x = getelementptr %s, %s* %q, i32 %a, i32 0\n"
       "%y = getelementptr %s, %s* %q, i32 %a, i32 1, i32 2\n",
       12},
      {"%t = add i32 %a, 4\n %u = add i32 %b, 4\n"
       "%x = select i1 %c, i32 %a, i32 %b\n %y = select i1 %c, i32 %t, i32 "
       "%u\n",
       4},
  };
  for (const auto &Case : Cases) {
    KContext C;
    const auto M = parse(Case.Body, C);
    Function &F = *M->getFunction("f");
    KGPU::ConstantDifferences Forms(M->getDataLayout());
    Forms.add(F.getEntryBlock());
    const auto Get = [&](StringRef Name) {
      return Forms.get(*F.getValueSymbolTable()->lookup(Name));
    };
    const KGPU::LinearForm Distance = Get("y") - Get("x");
    EXPECT_EQ(Distance.Variable, 0u) << Case.Body;
    EXPECT_EQ(int64_t(Distance.Constant), Case.Distance) << Case.Body;
    EXPECT_NE(Get("a").Variable, Get("b").Variable);
  }
}
