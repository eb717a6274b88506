//===- CLPrintfTest.cpp - Test the formatting of printf output ------------===//

#include "Formats/CLPrintf.h"
#include "llvm/ADT/StringExtras.h"
#include "gtest/gtest.h"
#include <cmath>

using namespace llvm;

namespace {

/// An argument of the call, with its value from the kernel or the program.
struct PrintedValue {
  uint32_t Type;
  std::string Bytes;
  uint32_t Elements = 1;
  bool IsRuntime = true;
};

template <typename T, typename... More>
PrintedValue value(uint32_t Type, T First, More... Rest) {
  const T All[] = {First, T(Rest)...};
  return {Type, std::string(reinterpret_cast<const char *>(All), sizeof(All)),
          uint32_t(1 + sizeof...(Rest))};
}
PrintedValue integer(int V) { return value(Arg_Metadata::Integer, V); }
PrintedValue real(float V) { return value(Arg_Metadata::Float, V); }
PrintedValue text(StringRef Text) {
  return {Arg_Metadata::Pointer, Text.str() + '\0', 1, false};
}

template <typename T> std::string bytes(const T &Record) {
  return {reinterpret_cast<const char *>(&Record), sizeof(Record)};
}

/// The metadata of a program with one call, and a buffer with one record.
struct Printed {
  std::string Metadata, Buffer;

  Printed(StringRef Format, ArrayRef<PrintedValue> Values) {
    std::string Arguments, Record(4, '\0');
    std::vector<PrintedValue> All = {text(Format)};
    All.insert(All.end(), Values.begin(), Values.end());
    for (const PrintedValue &V : All) {
      Arg_Metadata Entry = {};
      Entry.arg_size = alignTo(sizeof(Entry) + V.Bytes.size(), 4);
      Entry.type_id = V.Type;
      Entry.data_size = V.Bytes.size();
      Entry.is_runtime_value = V.IsRuntime;
      Entry.num_elements = V.Elements;
      Arguments += bytes(Entry) + V.Bytes;
      Arguments.resize(alignTo(Arguments.size(), 4));
      if (V.IsRuntime)
        Record += V.Bytes;
    }
    Printf_Metadata Call = {};
    Call.printf_size = sizeof(Call) + Arguments.size();
    Call.num_args = All.size();
    Printf_Header Header;
    Header.num_printfs = 1;
    Header.next_printf_buf = sizeof(Header) + Call.printf_size;
    Header.buf_capacity = Header.next_printf_buf;
    Metadata = bytes(Header) + bytes(Call) + Arguments;
    Printf_BufferHeader Start = {};
    Start.used_bytes = Record.size();
    Buffer = bytes(Start) + Record;
  }

  std::string get(unsigned long Room = 100) {
    std::string Text(Room, '~');
    const int Status =
        CLPrintf(&Metadata[0], &Buffer[0]).Deserialization(&Text[0], Room);
    return std::string(Text.c_str()) + (Status ? "!" + utostr(Status) : "");
  }
};

} // namespace

TEST(CLPrintf, Conversions) {
  const struct {
    const char *Format;
    std::vector<PrintedValue> Values;
    const char *Text;
  } Cases[] = {
      {"100%%", {}, "100%"},
      {"%d %5i|%-4x|%+d",
       {integer(-5), integer(7), integer(255), integer(1)},
       "-5     7|ff  |+1"},
      {"%ld %d",
       {value(10, int64_t(1) << 40), value(10, int64_t(-3))},
       "1099511627776 -3"},
      {"%hhd %hu %c", {integer(511), integer(65537), integer('x')}, "-1 1 x"},
      {"%.2f %g %E",
       {real(1.255f), real(0.5f), real(100)},
       "1.25 0.5 1.000000E+02"},
      {"%5.1f %F %g",
       {real(INFINITY), real(NAN), real(-INFINITY)},
       "  inf NAN -inf"},
      {"%a %.1a %10A %a %a",
       {real(1), real(0x1.9cp0f), real(0.75f), real(-10), real(0x1p-149f)},
       "0x1p+0 0x1.ap+0   0X1.8P-1 -0x1.4p+3 0x1p-149"},
      {"%v4hlf",
       {value(2, 1.f, 2.f, 3.f, 4.f)},
       "1.000000,2.000000,3.000000,4.000000"},
      {"%v2hd %v2hhx",
       {value(10, int16_t(-1), 2), value(10, uint8_t(255), 1)},
       "-1,2 ff,1"},
      {"%v2ld", {value(10, int64_t(1) << 33, -1)}, "8589934592,-1"},
      {"%v2hg", {value(1, uint16_t(0x3C00), 0xC000)}, "1,-2"},
      {"%v2g %v2d %v2x",
       {value(2, 1.5f, -2.f), value(10, int16_t(-1), 2),
        value(10, int64_t(1) << 33, 7)},
       "1.5,-2 -1,2 200000000,7"},
      {"%p %p",
       {value(14, 0x1234u), value(14, uint64_t(1) << 32)},
       "00001234 0000000100000000"},
      {"[%5s] %s",
       {text("ab"), {10, std::string(4, '\0'), 1, false}},
       "[   ab] (null)"},
  };
  for (const auto &Case : Cases)
    EXPECT_EQ(Printed(Case.Format, Case.Values).get(), Case.Text);
}

TEST(CLPrintf, Failures) {
  const struct {
    const char *Format;
    std::vector<PrintedValue> Values;
    const char *Text;
  } Cases[] = {
      {"a %d", {real(1)}, "!1"},
      {"%s", {integer(1)}, "!1"},
      {"%p", {text("constant")}, "!1"},
      {"%n", {integer(1)}, "!4"},
      {"%*d", {integer(1)}, "!4"},
      {"%", {integer(1)}, "!4"},
      {"%f", {integer(1)}, "!4"},
      {"%v2d", {integer(1)}, "!4"},
      {"seen %d", {}, "seen !5"},
      {"%v4hld", {integer(1)}, "!5"},
      {"%2000000000d", {integer(1)}, "!4"},
      {"%200d", {integer(1)}, "!3"},
  };
  for (const auto &Case : Cases)
    EXPECT_EQ(Printed(Case.Format, Case.Values).get(), Case.Text)
        << Case.Format;
  EXPECT_EQ(Printed("ab", {}).get(2), "!3");
  EXPECT_EQ(Printed("a", {}).get(2), "a");
}

/// Corrupt input must not cause accesses out of bounds.
TEST(CLPrintf, DamagedInput) {
  const Printed Good("%d %s %v2hd\n",
                     {integer(1), text("x"), value(10, int16_t(1), 2)});
  for (std::string Printed::*Part : {&Printed::Metadata, &Printed::Buffer})
    for (size_t Bit = 0; Bit < (Good.*Part).size() * 8; ++Bit) {
      // These two sizes define the bounds, and have to be correct.
      const size_t Size = Part == &Printed::Metadata
                              ? offsetof(Printf_Header, next_printf_buf)
                              : offsetof(Printf_BufferHeader, used_bytes);
      if (Bit / 8 - Size < 4)
        continue;
      Printed Damaged = Good;
      (Damaged.*Part)[Bit / 8] ^= 1 << Bit % 8;
      Damaged.get(16);
    }
  Printed Overrun("a", {});
  reinterpret_cast<Printf_BufferHeader &>(Overrun.Buffer[0]) = {
      KGPUObj::u32(Overrun.Buffer.size()), KGPUObj::u32(1 << 30), {}};
  EXPECT_EQ(Overrun.get(), "a");
}
