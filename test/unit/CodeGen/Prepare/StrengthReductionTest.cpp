//===- StrengthReductionTest.cpp - Results after strength reduction -------===//

#include "CodeGen/Prepare/PreparePasses.h"
#include "InterpretedIR.h"
#include "llvm/IR/InstIterator.h"
#include <random>

using namespace llvm;

/// Boundary values of all integer ranges, and random ones.
static std::vector<uint64_t> makeValues() {
  std::vector<uint64_t> Values = {0, 1, 2, 3, 7, 100, 640, 641};
  for (unsigned Bits : {8, 15, 16, 23, 24, 31, 32, 48, 63})
    for (int Offset : {-1, 0, 1})
      Values.push_back((uint64_t(1) << Bits) + Offset);
  std::mt19937_64 Random(3);
  for (unsigned I = 0; I < 12; ++I)
    Values.push_back(Random() >> 5 * I);
  for (size_t I = 0, E = Values.size(); I != E; ++I)
    Values.push_back(-Values[I]);
  return Values;
}

/// Compares the results of \p Body before and after the pass, which has to
/// replace instructions with the opcode \p Replaced. \p Body computes %r from
/// %a, both of \p Bits bits.
static void compare(unsigned Bits, const std::string &Body, unsigned Replaced) {
  const std::string Ty = "i" + std::to_string(Bits);
  const std::string Text =
      "define i64 @f(i64 %x, i64 %y) {\n" +
      (Bits == 64 ? "%a = add i64 %x, 0\n"
                  : "%a = trunc i64 %x to " + Ty + "\n") +
      Body +
      (Bits == 64 ? "\nret i64 %r\n}\n"
                  : "\n%e = zext " + Ty + " %r to i64\nret i64 %e\n}\n");
  InterpretedIR Plain(Text), Reduced(Text, createKGPUOptimizePass());
  for (const Instruction &I : instructions(Reduced.getFunction()))
    EXPECT_NE(I.getOpcode(), Replaced) << Text;
  for (uint64_t Value : makeValues())
    ASSERT_EQ(Reduced.run(Value, 0), Plain.run(Value, 0))
        << std::hex << Value << '\n'
        << Text;
}

TEST(StrengthReduction, DivisionsByConstants) {
  static const struct {
    const char *Name;
    unsigned Opcode;
    bool IsSigned;
  } Operations[] = {{"udiv", Instruction::UDiv, false},
                    {"urem", Instruction::URem, false},
                    {"sdiv", Instruction::SDiv, true},
                    {"srem", Instruction::SRem, true}};
  for (const auto &Operation : Operations)
    for (unsigned Bits : {16, 32, 64})
      for (int64_t Divisor : {1, 2, 3, 5, 6, 7, 10, 25, 641, 1024, 32767}) {
        const auto Try = [&](int64_t D) {
          compare(Bits,
                  "%r = " + std::string(Operation.Name) + " i" +
                      std::to_string(Bits) + " %a, " + std::to_string(D),
                  Operation.Opcode);
        };
        Try(Divisor);
        if (Operation.IsSigned)
          Try(Divisor == 1 ? INT64_MIN >> (64 - Bits) : -Divisor);
      }
}
