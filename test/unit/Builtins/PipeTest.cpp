// Pipes on chips without hardware pipes.

#include "HostProgram.h"
#include "gtest/gtest.h"

using namespace llvm;

namespace {

class Pipe : public testing::Test {
  // The compiler lowers pipe functions to calls of these.
  HostProgram Program{R"(
    int __pipe_transfer_one(int4, void *, uint, uint, uint, uint);
    int __pipe_reserve(int4, uint, uint, uint);
    void __pipe_commit(int4, uint, uint);
    void __pipe_transfer(int4, int, uint, void *, uint, uint, uint);
    #define PIPE (int4)(5, 8, as_int2(ring))
    int one(ulong ring, global uint *data, uint toWrite) {
      return __pipe_transfer_one(PIPE, data, 4, 4, toWrite, 0);
    }
    int reserve(ulong ring, uint count, uint toWrite) {
      return __pipe_reserve(PIPE, count, toWrite, 0);
    }
    void commit(ulong ring, uint toWrite) { __pipe_commit(PIPE, toWrite, 0); }
    void transfer(ulong ring, int id, uint i, global uint *data, uint toWrite) {
      __pipe_transfer(PIPE, id, i, data, 4, 4, toWrite);
    }
  )"};

protected:
  struct alignas(16) {
    uint32_t First, Count, Reserved, Open, Packets[12];
  } Memory = {};

  int reserve(unsigned Count, bool ToWrite) {
    return Program.getFunction<int(void *, unsigned, bool)>("reserve")(
        &Memory, Count, ToWrite);
  }
  void commit(bool ToWrite) {
    Program.getFunction<void(void *, bool)>("commit")(&Memory, ToWrite);
  }
  void transfer(int Id, unsigned I, uint32_t &Data, bool ToWrite) {
    Program.getFunction<void(void *, int, unsigned, uint32_t *, bool)>(
        "transfer")(&Memory, Id, I, &Data, ToWrite);
  }
  int write(uint32_t Data) { return one(Data, true); }
  int read(uint32_t &Data) { return one(Data, false); }

private:
  int one(uint32_t &Data, bool ToWrite) {
    return Program.getFunction<int(void *, uint32_t *, bool)>("one")(
        &Memory, &Data, ToWrite);
  }
};

} // namespace

TEST_F(Pipe, IsAQueue) {
  uint32_t Next = 0, Read;
  EXPECT_EQ(read(Read), -1);
  for (unsigned Round = 0; Round != 5; ++Round) {
    for (unsigned I = 0; I != 5; ++I)
      EXPECT_EQ(write(Round * 5 + I), 0);
    EXPECT_EQ(write(99), -1);
    for (unsigned I = 0; I != 5; ++I) {
      EXPECT_EQ(read(Read), 0);
      EXPECT_EQ(Read, Next++);
    }
  }
}

TEST_F(Pipe, HandsOverWithTheLastCommit) {
  const int First = reserve(2, true), Second = reserve(3, true);
  EXPECT_EQ(First, 0);
  EXPECT_EQ(Second, 2);
  EXPECT_EQ(reserve(1, true), -1);
  for (uint32_t I = 0; I != 5; ++I)
    transfer(I < 2 ? First : Second, I < 2 ? I : I - 2, I, true);
  commit(true);
  EXPECT_EQ(Memory.Count, 0u);
  commit(true);
  EXPECT_EQ(Memory.Count, 5u);

  EXPECT_EQ(reserve(6, false), -1);
  EXPECT_EQ(reserve(0, false), -1);
  const int Id = reserve(4, false);
  uint32_t Last;
  transfer(Id, 3, Last, false);
  EXPECT_EQ(Last, 3u);
  commit(false);
  EXPECT_EQ(Memory.First, 4u);
  EXPECT_EQ(Memory.Count, 1u);
}
