//===- MachineTest.cpp - Run short programs on the model ------------------===//

#include "Dispatch.h"
#include "Words.h"
#include "llvm/Support/Endian.h"

using namespace model;

namespace {

/// Runs a program with a buffer of words. Its address is in c0 (and c1), the
/// local IDs are in r0, and the global ID of the group's first work-item is in
/// ur0.
struct Runner {
  bool Wide = false;
  uint32_t Items = 64, LocalSize = 64, LocalBytes = 0, StackSize = 0;
  std::vector<uint32_t> Words = std::vector<uint32_t>(256);
  Program P;
  CycleCounts Cycles;
  unsigned Order = 0;
  std::string Unreleased;

  std::string run(const std::vector<uint64_t> &Code) {
    P.Encoding.Addresses64 = Wide;
    for (uint64_t W : Code)
      P.Code.push_back(decode(W, P.Encoding));
    P.StackSize = StackSize;
    GlobalMemory Memory(Wide);
    std::vector<uint8_t> Bytes(4 * Words.size());
    for (size_t N = 0; N < Words.size(); ++N)
      llvm::support::endian::write32le(&Bytes[4 * N], Words[N]);
    uint64_t Address = Memory.allocate("data", Bytes);
    P.setConstant(0, Address);
    P.setConstant(1, Address >> 32);
    Range R;
    R.Global[0] = Items;
    R.Local[0] = LocalSize;
    LaunchRegisters Registers;
    Registers.LocalOffset = ur(0);
    DispatchOptions Options;
    Options.MaxSteps = 10000;
    Options.Cycles = &Cycles;
    Options.Order = Order;
    llvm::raw_string_ostream Report(Unreleased);
    Options.Unreleased = &Report;
    std::string Problem =
        dispatch(P, Memory, R, Registers, LocalBytes, Options);
    const std::vector<uint8_t> &After = Memory.contents(Address);
    for (size_t N = 0; N < Words.size(); ++N)
      Words[N] = llvm::support::endian::read32le(&After[4 * N]);
    return Problem;
  }
};

// Computes the global ID in r0.x, and the address of the work-item's word in
// r1.x, for 32-bit pointers.
const std::vector<uint64_t> Address = {
    two(17, r(0, 'x'), r(0, 'x'), ur(0)) | SY, nop(3),
    two(54, r(1, 'x'), r(0, 'x'), imm(2)),     nop(3),
    two(16, r(1, 'x'), r(1, 'x'), c(0)),       nop(5),
};

std::vector<uint64_t> operator+(std::vector<uint64_t> A,
                                const std::vector<uint64_t> &B) {
  A.insert(A.end(), B.begin(), B.end());
  return A;
}

} // namespace

TEST(Model, LoadsAddsAndStores) {
  Runner R;
  R.Items = 200; // four groups, the last one smaller
  for (unsigned N = 0; N < 256; ++N)
    R.Words[N] = 10 * N;
  EXPECT_EQ(R.run(Address +
                  std::vector<uint64_t>{
                      ld(LDG, r(1, 'y'), r(1, 'x')),
                      two(17, r(1, 'y'), r(1, 'y'), imm(7)) | SY,
                      nop(5),
                      st(STG, r(1, 'x'), r(1, 'y')),
                      End,
                  }),
            "");
  for (unsigned N = 0; N < 256; ++N)
    EXPECT_EQ(R.Words[N], 10 * N + (N < 200 ? 7 : 0));
}

TEST(Model, CountsSlotsAndWaits) {
  Runner R;
  R.Items = 128;
  EXPECT_EQ(R.run(Address +
                  std::vector<uint64_t>{
                      ld(LDG, r(1, 'y'), r(1, 'x')), // In cycle 18.
                      ld(LDG, r(1, 'z'), r(1, 'x')),
                      two(17, r(1, 'y'), r(1, 'y'), imm(7)) | SY,
                      End,
                  }),
            "");
  const CycleCounts &C = R.Cycles;
  EXPECT_EQ(C.Waves, 2u);
  EXPECT_EQ(C.MemoryAccesses, 2 * 2u);
  EXPECT_EQ(C.Work, 2 * 7u);
  EXPECT_EQ(C.Nops, 2 * (4 + 4 + 6u));
  // (sy) waits for both loads. The second starts when the memory unit has
  // accepted the first.
  EXPECT_EQ(C.LongWaits, 2 * 1u);
  EXPECT_EQ(C.LongStall, 2 * (18 + 2 * 4 + 23 - 19u));
}

TEST(Model, WideAddressesNeedTheCarry) {
  // The buffer contains a multiple of 4 GiB, so half of the addresses need the
  // carry.
  auto Program = [](bool Carry) {
    return std::vector<uint64_t>{
        two(54, r(1, 'z'), r(0, 'x'), imm(4)) | SY,
        nop(3),
        two(16, r(1, 'x'), r(1, 'z'), c(0)),
        nop(3),
        two(20, r(1, 'w'), r(1, 'x'), c(0)) | cond(LT),
        nop(3),
        Carry ? two(16, r(1, 'y'), r(1, 'w'), c(1)) : movImm(r(1, 'y'), 0x11),
        nop(6),
        st(STG, r(1, 'x'), r(0, 'x')),
        End,
    };
  };
  Runner R;
  R.Wide = true;
  EXPECT_EQ(R.run(Program(true)), "");
  EXPECT_EQ(R.Words[4 * 63], 63u);
  Runner Wrong;
  Wrong.Wide = true;
  EXPECT_NE(Wrong.run(Program(false)).find("outside every buffer"),
            std::string::npos);
}

TEST(Model, LanesDivergeAndReconverge) {
  // Even work-items run a loop with a trip count of their ID, odd ones the
  // other path.
  Runner R;
  EXPECT_EQ(R.run(Address +
                  std::vector<uint64_t>{
                      movImm(r(2, 'x'), 0),
                      two(28, p(0), r(0, 'x'), imm(1)),
                      nop(6),
                      br(0, 8),
                      // loop:
                      two(20, p(1), r(2, 'x'), r(0, 'x')) | cond(GE),
                      nop(6),
                      br(1, 6),
                      two(17, r(2, 'x'), r(2, 'x'), imm(1)),
                      nop(3),
                      jump(-5),
                      nop(0) | JP,
                      movImm(r(2, 'x'), 1000) | JP,
                      nop(6) | JP,
                      st(STG, r(1, 'x'), r(2, 'x')),
                      End,
                  }),
            "");
  for (unsigned N = 0; N < 64; ++N)
    EXPECT_EQ(R.Words[N], N & 1 ? 1000 : N);
}

TEST(Model, GroupsShareLocalMemoryAcrossBarriers) {
  // Two waves, in which each work-item reads the value of one in the other
  // wave.
  Runner R;
  R.Items = R.LocalSize = 128;
  R.LocalBytes = 512;
  EXPECT_EQ(R.run(Address +
                  std::vector<uint64_t>{
                      two(54, r(2, 'x'), r(0, 'x'), imm(2)),
                      nop(3),
                      two(31, r(2, 'y'), r(2, 'x'), imm(256)),
                      nop(6),
                      st(STL, r(2, 'x'), r(0, 'x')),
                      Bar | SY | SS,
                      ld(LDL, r(2, 'z'), r(2, 'y')),
                      nop(0) | SS,
                      st(STG, r(1, 'x'), r(2, 'z')),
                      End,
                  }),
            "");
  for (unsigned N = 0; N < 128; ++N)
    EXPECT_EQ(R.Words[N], N ^ 64);
}

TEST(Model, OrdersShowMissingBarriers) {
  // The second wave reads the values that the first one stores.
  const auto IsRight = [](unsigned Order, uint64_t Between) {
    Runner R;
    R.Items = R.LocalSize = 128;
    R.Order = Order;
    EXPECT_EQ(R.run(Address +
                    std::vector<uint64_t>{
                        two(28, r(2, 'x'), r(0, 'x'), imm(63)),
                        nop(3),
                        two(54, r(2, 'x'), r(2, 'x'), imm(2)),
                        nop(3),
                        two(16, r(2, 'x'), r(2, 'x'), c(0)),
                        nop(5),
                        st(STG, r(1, 'x'), r(0, 'x')),
                        Between | SY | SS,
                        ld(LDG, r(2, 'y'), r(2, 'x')),
                        nop(0) | SY,
                        st(STG, r(1, 'x'), r(2, 'y'), 512),
                        End,
                    }),
              "");
    // The barrier includes no fence.
    EXPECT_TRUE(Between != Bar || !R.Unreleased.empty());
    return R.Words[128 + 127] == 63;
  };
  EXPECT_TRUE(IsRight(0, nop(0)));
  unsigned NumWrong = 0;
  for (unsigned Order = 1; Order <= 20; ++Order) {
    EXPECT_TRUE(IsRight(Order, Bar));
    NumWrong += !IsRight(Order, nop(0));
  }
  EXPECT_NE(NumWrong, 0u);
}

TEST(Model, CallsUsePrivateMemory) {
  Runner R;
  R.StackSize = 16;
  EXPECT_EQ(R.run(Address +
                  std::vector<uint64_t>{
                      movImm(r(3, 'x'), 8),
                      nop(6),
                      st(STP, r(3, 'x'), r(0, 'x'), -4),
                      call(4),
                      nop(6) | SY,
                      st(STG, r(1, 'x'), r(3, 'y')),
                      End,
                      // callee:
                      ld(LDP, r(3, 'y'), r(3, 'x'), -4),
                      two(17, r(3, 'y'), r(3, 'y'), imm(1)) | SY,
                      nop(5),
                      Ret,
                  }),
            "");
  EXPECT_EQ(R.Words[63], 64u);
}

TEST(Model, Atomics) {
  Runner R;
  R.Items = 128;
  EXPECT_EQ(R.run({
                two(28, r(1, 'x'), r(0, 'x'), imm(3)) | SY,
                nop(3),
                two(54, r(1, 'x'), r(1, 'x'), imm(2)),
                nop(3),
                two(16, r(1, 'x'), r(1, 'x'), c(0)),
                nop(5),
                atomicWord(16, 252, r(1, 'x'), r(0, 'x'), true),
                End,
            }),
            "");
  for (unsigned N = 0; N < 4;
       ++N) // 16 work-items of both groups for each word.
    EXPECT_EQ(R.Words[N], 2 * (16 * N + 4 * 120));
}

TEST(Model, FaultsNameInstructionAndWorkItem) {
  const uint64_t Load = ld(LDG, r(1, 'y'), r(1, 'x'));
  const struct {
    std::vector<uint64_t> Code;
    const char *Message;
  } Cases[] = {
      {{two(17, r(0, 'x'), r(0, 'x'), ur(0))}, "reads r0.x without (sy)"},
      {{two(17, r(1, 'x'), r(1, 'y'), ur(0))}, "reads r1.y before it is writ"},
      {{two(17, r(1, 'x'), r(0, 'x'), c(9)) | SY}, "c2.y, which isn't set"},
      {{movImm(r(1, 'x'), 1), nop(1), two(17, r(1, 'y'), r(1, 'x'), imm(0))},
       "reads r1.x too few cycles after"},
      {{movImm(r(1, 'x'), 4) | SY, nop(5), st(STG, r(1, 'x'), r(0, 'x')), End},
       "outside every buffer: 0x4"},
      {Address + std::vector<uint64_t>{Load, movImm(r(1, 'y'), 0)},
       "overwrites r1.y without (sy)"},
      {Address + std::vector<uint64_t>{Load, movImm(r(1, 'x'), 0)},
       "overwrites r1.x without (ss) after it was read"},
      {{nop(0), jump(-1)}, "work-item 0: does not end"},
      {{nop(0)}, "runs beyond the end"},
      {{two(28, p(0), r(0, 'x'), imm(1)) | SY, nop(6), br(0, 2), nop(0), End},
       "reconverge without (jp)"},
      {{two(20, p(3), r(0, 'x'), imm(0)) | SY | rpt(1)},
       "writes beyond the last register"},
      {{0xA780000000000000}, "texture"},
  };
  for (const auto &C : Cases) {
    Runner R;
    std::string Problem = R.run(C.Code);
    EXPECT_NE(Problem.find(C.Message), std::string::npos)
        << C.Message << " / " << Problem;
  }
}
