#include "Analysis/IndexOverflow.h"
#include "IR/KContext.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/ValueSymbolTable.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

using namespace llvm;

// %x is a column, %y a row, %w the width of a row, %l a local ID, and %a and %b
// are any integers.
TEST(IndexOverflow, Operations) {
  const struct {
    const char *Body;
    bool CanOverflow;
  } Cases[] = {
      {"%r = mul nsw i32 %y, %w\n %i = add nsw i32 %r, %x\n", false},
      {"%r = mul i32 %y, %w\n %i = add i32 %r, %x\n", true},
      {"%i = mul i32 %x, 48\n", true},
      {"%i = mul i32 %l, 48\n", false},
      {"%r = mul nsw i32 %y, 48\n %i = add i32 %r, %l\n", true},
      {"%i = mul i32 %x, 2654435761\n", true},
      {"%i = add i32 %a, 100\n", true},
      {"%i = add i32 %l, 100\n", false},
      {"%i = add i32 %a, 2000000000\n", true},
      {"%i = add i32 %a, %b\n", true},
      {"%i = add nsw i32 %a, %b\n", false},
      {"%s = lshr i32 %a, 1\n %t = lshr i32 %b, 1\n %i = add i32 %s, %t\n",
       true},
      {"%s = lshr i32 %a, 2\n %t = lshr i32 %b, 2\n %i = add i32 %s, %t\n",
       false},
      {"%s = and i32 %a, 2147483647\n %i = mul i32 %s, 3\n", true},
      {"%s = trunc i32 %x to i16\n %i = add i16 %s, 1\n", true},
      {"%s = zext i32 %a to i64\n %i = mul nsw i64 %s, 3\n", true},
  };
  for (const auto &Case : Cases) {
    KContext C;
    SMDiagnostic Error;
    const std::string Text =
        "declare i32 @llvm.opencl.get.global.id(i32)\n"
        "declare i32 @llvm.opencl.get.global.size(i32)\n"
        "declare i32 @llvm.opencl.get.local.id(i32)\n"
        "define void @f(i32 %a, i32 %b) {\n"
        "%x = call i32 @llvm.opencl.get.global.id(i32 0)\n"
        "%y = call i32 @llvm.opencl.get.global.id(i32 1)\n"
        "%w = call i32 @llvm.opencl.get.global.size(i32 0)\n"
        "%l = call i32 @llvm.opencl.get.local.id(i32 0), !range !0\n" +
        std::string(Case.Body) + "ret void\n}\n!0 = !{i32 0, i32 1024}";
    const auto M = parseAssemblyString(Text, Error, C);
    ASSERT_TRUE(M) << Error.getMessage().str() << Case.Body;
    const Value *Index =
        M->getFunction("f")->getValueSymbolTable()->lookup("i");
    // Addresses have 32 bits.
    EXPECT_EQ(KGPU::canOverflow(*Index, 32, M->getDataLayout()),
              Case.CanOverflow)
        << Case.Body;
  }
}
