//===- EmulateWideIntegersTest.cpp - Results of expanded integers ---------===//
//
// Executes functions in LLVM's interpreter, most of them before and after the
// pass.
//
//===----------------------------------------------------------------------===//

#include "../InterpretedIR.h"
#include "CodeGen/Prepare/PreparePasses.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include <cmath>
#include <cstring>
#include <random>

using namespace llvm;

namespace {
class Emulated : public InterpretedIR {
public:
  explicit Emulated(const std::string &Text)
      : InterpretedIR(Text, createKGPUI64EmulatePass()) {
    for (Instruction &I : instructions(getFunction()))
      EXPECT_FALSE((isa<BinaryOperator>(I) || isa<CmpInst>(I) ||
                    isa<SelectInst>(I) || isa<PHINode>(I)) &&
                   I.getOperand(0)->getType()->isIntegerTy(64))
          << "Arithmetic on 64 bits is left";
  }
};

/// Values with carries, sign changes and other boundaries, and random ones.
std::vector<uint64_t> makeOperands() {
  std::vector<uint64_t> Values = {0,           1,          31,
                                  32,          33,         63,
                                  ~0ull,       1ull << 63, (1ull << 63) - 1,
                                  1ull << 32,  0xFFFFFFFF, 0xFFFFFFFF00000000,
                                  0x100000001, 1ull << 31, 12345678901234567};
  std::mt19937_64 Random(5);
  for (int I = 0; I < 12; ++I)
    Values.push_back(Random() >> 5 * I);
  return Values;
}

void compare(const std::string &Text) {
  InterpretedIR Plain(Text);
  Emulated Changed(Text);
  const std::vector<uint64_t> Values = makeOperands();
  for (uint64_t X : Values)
    for (uint64_t Y : Values)
      ASSERT_EQ(Changed.run(X, Y), Plain.run(X, Y))
          << std::hex << X << ' ' << Y << '\n'
          << Text;
}
} // namespace

TEST(EmulateWideIntegers, Operations) {
  // Each computes %r from %x and %y. %n is a shift amount, %d isn't 0.
  const char *const Bodies[] = {
      "%r = add i64 %x, %y",
      "%r = sub i64 %x, %y",
      "%r = mul i64 %x, %y",
      "%r = and i64 %x, %y",
      "%r = xor i64 %x, -2",
      "%r = shl i64 %x, %n",
      "%r = lshr i64 %x, %n",
      "%r = ashr i64 %x, %n",
      "%r = shl i64 %x, 32",
      "%r = shl i64 %x, 0",
      "%r = ashr i64 %x, 40",
      "%r = udiv i64 %x, %d",
      "%r = urem i64 %x, %d",
      "%r = sdiv i64 %x, %d",
      "%r = srem i64 %x, %d",
      "%c = srem i64 5000000000, 7\n%r = add i64 %c, %x",
      "%t = trunc i64 %x to i16\n%r = sext i16 %t to i64",
      "%t = trunc i64 %x to i32\n%r = zext i32 %t to i64",
      "%r = call i64 @llvm.ctlz.i64(i64 %x, i1 false)",
      "%r = call i64 @llvm.cttz.i64(i64 %x, i1 false)",
      "%r = call i64 @llvm.ctpop.i64(i64 %x)",
      "%p = alloca i64\nstore i64 %x, i64* %p\n%l = load i64, i64* %p\n"
      "%r = add i64 %l, %y",
      "%b = bitcast i64 %x to <2 x i32>\n%e = extractelement <2 x i32> %b, "
      "i32 1\n%r = zext i32 %e to i64",
  };
  for (const char *Body : Bodies)
    compare("declare i64 @llvm.ctlz.i64(i64, i1)\n"
            "declare i64 @llvm.cttz.i64(i64, i1)\n"
            "declare i64 @llvm.ctpop.i64(i64)\n"
            "define i64 @f(i64 %x, i64 %y) {\n%n = and i64 %y, 63\n"
            "%d = or i64 %y, 1\n" +
            std::string(Body) + "\nret i64 %r\n}\n");
}

TEST(EmulateWideIntegers, HighProducts) {
  const auto Multiply = [](const std::string &Name) {
    return "declare i64 @llvm.kgpu." + Name +
           "(i64, i64)\ndefine i64 @f(i64 %x, i64 %y) {\n%r = call i64 "
           "@llvm.kgpu." +
           Name + "(i64 %x, i64 %y)\nret i64 %r\n}";
  };
  Emulated Unsigned(Multiply("mulhi64")), Signed(Multiply("mulshi64"));
  for (uint64_t X : makeOperands())
    for (uint64_t Y : makeOperands()) {
      ASSERT_EQ(Unsigned.run(X, Y), uint64_t((unsigned __int128)X * Y >> 64));
      ASSERT_EQ(Signed.run(X, Y),
                uint64_t((__int128)int64_t(X) * int64_t(Y) >> 64));
    }
}

TEST(EmulateWideIntegers, Signs) {
  const auto Change = [](unsigned Mode) {
    return "declare i64 @llvm.kgpu.iabsneg.i64(i64, i32)\n"
           "define i64 @f(i64 %x, i64 %y) {\n"
           "%r = call i64 @llvm.kgpu.iabsneg.i64(i64 %x, i32 " +
           std::to_string(Mode) + ")\nret i64 %r\n}";
  };
  Emulated Absolute(Change(0)), Negative(Change(1)), Both(Change(2));
  for (uint64_t X : makeOperands()) {
    const uint64_t Size = int64_t(X) < 0 ? -X : X;
    EXPECT_EQ(Absolute.run(X, 0), Size);
    EXPECT_EQ(Negative.run(X, 0), -X);
    EXPECT_EQ(Both.run(X, 0), -Size);
  }
}

TEST(EmulateWideIntegers, Compares) {
  for (const char *Predicate :
       {"eq", "ne", "ugt", "uge", "ult", "ule", "sgt", "sge", "slt", "sle"})
    compare("define i64 @f(i64 %x, i64 %y) {\n%c = icmp " +
            std::string(Predicate) +
            " i64 %x, %y\n%r = select i1 %c, i64 %x, i64 7\nret i64 %r\n}\n");
}

TEST(EmulateWideIntegers, ControlFlow) {
  compare(R"(
    define i64 @f(i64 %x, i64 %y) {
    entry:
      %n = and i64 %y, 15
      br label %loop
    loop:
      %i = phi i64 [ 0, %entry ], [ %next, %loop ]
      %sum = phi i64 [ %x, %entry ], [ %more, %loop ]
      %more = add i64 %sum, %i
      %next = add i64 %i, 4294967295
      %c = icmp ult i64 %i, 40000000000
      br i1 %c, label %loop, label %choose
    choose:
      switch i64 %n, label %other [ i64 1, label %one
                                    i64 3, label %done
                                    i64 5, label %one ]
    one:
      br label %done
    other:
      br label %done
    done:
      %r = phi i64 [ %more, %one ], [ 9, %other ], [ %sum, %choose ]
      ret i64 %r
    })");
}

// The interpreter converts like the host, where the results for values outside
// of the integer type are undefined. These are compared with constants that
// OpenCL programs may expect.
TEST(EmulateWideIntegers, FloatingPoint) {
  const auto Convert = [](const std::string &Operation) {
    return "define i64 @f(i64 %x, i64 %y) {\n" + Operation + "\nret i64 %r\n}";
  };
  const std::string BitsToFloat = "%t = trunc i64 %x to i32\n"
                                  "%a = bitcast i32 %t to float\n";
  const std::string FloatToBits = "%b = bitcast float %a to i32\n"
                                  "%r = zext i32 %b to i64\n";
  Emulated FromSigned(Convert("%a = sitofp i64 %x to float\n" + FloatToBits));
  Emulated FromUnsigned(Convert("%a = uitofp i64 %x to float\n" + FloatToBits));
  Emulated ToSigned(Convert(BitsToFloat + "%r = fptosi float %a to i64"));
  Emulated ToUnsigned(Convert(BitsToFloat + "%r = fptoui float %a to i64"));
  const auto Bits = [](float X) {
    uint32_t Word;
    std::memcpy(&Word, &X, sizeof(Word));
    return Word;
  };
  for (uint64_t X : makeOperands()) {
    EXPECT_EQ(FromSigned.run(X, 0), Bits(float(int64_t(X)))) << std::hex << X;
    EXPECT_EQ(FromUnsigned.run(X, 0), Bits(float(X))) << std::hex << X;
  }
  for (float X : {0.0f, 0.75f, 2.5f, 1e6f, 3e9f, 1.5e12f, 9e18f})
    for (float Value : {X, -X}) {
      EXPECT_EQ(int64_t(ToSigned.run(Bits(Value), 0)), int64_t(Value)) << Value;
      EXPECT_EQ(ToUnsigned.run(Bits(Value), 0), Value < 0 ? 0 : uint64_t(Value))
          << Value;
    }
  EXPECT_EQ(ToSigned.run(Bits(1e30f), 0), uint64_t(INT64_MAX));
  EXPECT_EQ(ToSigned.run(Bits(-1e30f), 0), uint64_t(INT64_MIN));
  EXPECT_EQ(ToSigned.run(Bits(NAN), 0), 0u);
  EXPECT_EQ(ToUnsigned.run(Bits(1.8e19f), 0), uint64_t(1.8e19f));
  EXPECT_EQ(ToUnsigned.run(Bits(1e30f), 0), UINT64_MAX);
}
