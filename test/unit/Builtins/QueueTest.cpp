// Commands, events and queries that kernels write for the runtime.

#include "HostProgram.h"
#include "llvm/ADT/ArrayRef.h"
#include "gtest/gtest.h"

using namespace llvm;

namespace {

class Queue : public testing::Test {
protected:
  HostProgram Program{R"(
    int start(global uint *data, uint size, int value) {
      clk_event_t done, first = create_user_event();
      retain_event(first);
      set_user_event_status(first, CL_COMPLETE);
      ndrange_t range = ndrange_1D(3, size, 16);
      const int result = enqueue_kernel(
          get_default_queue(), CLK_ENQUEUE_FLAGS_WAIT_KERNEL, range, 1, &first,
          &done, ^(local void *x) { data[0] = value; }, 32);
      if (!result)
        capture_event_profiling_info(done, CLK_PROFILING_COMMAND_EXEC_TIME, data);
      return result + 2 * is_valid_event(first);
    }
    void ask(global ulong *times, uint event) {
      capture_event_profiling_info(__builtin_astype((size_t)event, clk_event_t),
                                   CLK_PROFILING_COMMAND_EXEC_TIME, times);
    }
    int mark(void) { return enqueue_marker(get_default_queue(), 0, 0, 0); }
    int fill(void) {
      clk_event_t event;
      do {
        event = create_user_event();
        retain_event(event);
        set_user_event_status(event, CL_COMPLETE);
        release_event(event);
      } while (is_valid_event(event));
      return event == CLK_NULL_EVENT;
    }
    int none(void) {
      return enqueue_kernel(CLK_NULL_QUEUE, 0, ndrange_1D(1), ^{});
    }
  )"};
  uint32_t (&Commands)[128] = Program.QueueMemory[0];
  uint32_t (&Events)[128] = Program.QueueMemory[1];
  uint32_t (&Profiling)[128] = Program.QueueMemory[2];

  static void expect(const uint32_t *Memory, ArrayRef<uint32_t> Words) {
    EXPECT_EQ(makeArrayRef(Memory, Words.size()), Words);
  }
  void SetUp() override {
    memset(Program.QueueMemory, 0, sizeof(Program.QueueMemory));
    Commands[0] = Events[0] = Profiling[0] = 40;
  }
};

} // namespace

TEST_F(Queue, GetsCommands) {
  uint32_t Data[2];
  const uint64_t Address = reinterpret_cast<uint64_t>(Data);
  EXPECT_EQ(
      Program.getFunction<int(void *, unsigned, int)>("start")(Data, 100, -5),
      2);
  // The user event is complete; the other one is that of the command.
  const uint32_t Low = Address, High = Address >> 32;
  expect(Events, {40, 2, 0, 0, 0, 2, 3, 1});
  expect(Profiling, {40, 1, 0, 0, 1, 0, Low, High});
  expect(Commands, {40, 26, 0, 0, 26, Commands[5], 0x10000, 0x10001});
  expect(Commands + 8, {1, 100, 1, 1, 3, 0, 0, 16, 1, 1});
  // The address, the value, a local buffer and its size.
  expect(Commands + 18, {4, 36, 0, 8, Low, High, 4, -5u, 4, 0, 4, 32});
}

TEST_F(Queue, RefusesWhatDoesNotFit) {
  uint32_t Data[2];
  const auto Start = Program.getFunction<int(void *, unsigned, int)>("start");
  EXPECT_EQ(Start(Data, 100, 0), 2);
  EXPECT_EQ(Start(Data, 100, 0), 3); // No space for a second command.
  EXPECT_EQ(Commands[1], 26u);
  EXPECT_EQ(Start(Data, 0, 0), 3); // An empty range.
  EXPECT_EQ(Program.getFunction<int()>("none")(), 1);
  EXPECT_EQ(Program.getFunction<int()>("mark")(), 1); // As for kernels.
  Commands[0] = 42;
  EXPECT_EQ(Program.getFunction<int()>("mark")(), 0);
  EXPECT_EQ(Commands[4 + 26 + 1], ~0u);
}

TEST_F(Queue, IgnoresEventsWithoutEntry) {
  EXPECT_EQ(Program.getFunction<int()>("fill")(), 1);
  EXPECT_EQ(Events[1], Events[0]);
}

TEST_F(Queue, ReadsTimesWhereTheRuntimeKeepsThem) {
  uint64_t Data[2] = {};
  const auto Ask = Program.getFunction<void(void *, unsigned)>("ask");
  constexpr uint32_t Complete = 0, Running = 1, Place = 84;
  Events[1] = 2;
  Events[4] = Running;
  Events[6] = Complete;
  const uint64_t Times[] = {7ull << 32 | 5, 9};
  memcpy(Events + Place + 4, Times, sizeof(Times));
  Events[2] = Place;
  Ask(Data, 1); // Without the fourth word, there are no timestamps.
  EXPECT_EQ(Profiling[1], 1u);
  Events[3] = ~Place;
  Ask(Data, 0);
  EXPECT_EQ(Profiling[1], 2u);
  EXPECT_EQ(makeArrayRef(Data), makeArrayRef({uint64_t(0), uint64_t(0)}));
  Ask(Data, 1);
  EXPECT_EQ(Profiling[1], 2u);
  EXPECT_EQ(makeArrayRef(Data), makeArrayRef(Times));
}
