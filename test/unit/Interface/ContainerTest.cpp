#include "Compiler.h"
#include "gtest/gtest.h"

using namespace std::string_literals;

static std::string container(char Kind, const std::string &Payload) {
  std::string Length(8, 0);
  Length[0] = Payload.size();
  return Kind + std::string(7, 0) + Length + Payload + std::string(8, 0);
}

TEST(Container, HandlesComeBack) {
  Handle Compiled = Compiler().compile(Kernel);
  std::string Bytes = store(Compiled);
  ASSERT_GT(Bytes.size(), 24u);
  Handle Loaded = load(Bytes);
  EXPECT_EQ(cl_compiler_query_handle_type(Loaded.get()),
            CL_COMPILER_HANDLE_COMPILED);
  EXPECT_EQ(cl_compiler_get_error_code(Loaded.get()), 0u);
  EXPECT_EQ(logOf(Loaded), "");
  EXPECT_EQ(store(Loaded), Bytes);
  // The bitcode alone is a compiled handle too.
  EXPECT_EQ(store(load(Bytes.substr(16, Bytes.size() - 24))), Bytes);
}

TEST(Container, StoredProgramsSuitTheirTargetOnly) {
  Compiler C;
  Handle Compiled = C.compile(Kernel);
  const std::string Program = store(C.link({&Compiled}, ""));
  auto Suits = [](const std::string &Bytes, unsigned Target,
                  unsigned Attributes) {
    return cl_compiler_validate_precompiled_binary_obj_format_version(
        Bytes.data(), Bytes.size(), cl_compiler_target(Target), Attributes);
  };
  EXPECT_TRUE(Suits(Program, Chip, 0));
  EXPECT_FALSE(Suits(Program, Chip, CL_COMPILER_TARGET_64));
  const std::string CutOff = Program.substr(0, Program.size() - 1);
  EXPECT_FALSE(Suits(CutOff, Chip, 0));
  EXPECT_NE(cl_compiler_get_error_code(load(CutOff).get()), 0u);
  // A size that is too large reads no memory behind the program.
  EXPECT_EQ(store(Handle(cl_compiler_handle_from_binary(Program.data(),
                                                        INT32_MAX, Chip, 0))),
            Program);
  EXPECT_FALSE(Suits(Program, 0x06010000, 0));
  EXPECT_EQ(logOf(load(Program, cl_compiler_target(0x06010000)))
                .find("Not a program for this GPU"),
            0u);
  EXPECT_FALSE(Suits(store(Compiled), Chip, 0));
}

TEST(Container, KindFollowsTheBytes) {
  const struct {
    std::string Bytes;
    uint32_t Kind;
  } Cases[] = {
      {container(1, ""), 1},
      {container(2, "abc"), 2},
      {container(3, ""), 0},
      {container(3, "abc"), 3},
      {container(4, "abc"), 0},
      {container(1, "abc").substr(0, 19), 3}, // no trailer: a damaged object
      {"BC\xC0\xDE", 3},                      // too short for bitcode
      {"BC\xC0\xDE!", 1},
      {"", 0},
  };
  for (const auto &Case : Cases) {
    Handle H = load(Case.Bytes);
    EXPECT_EQ(cl_compiler_query_handle_type(H.get()), Case.Kind)
        << testing::PrintToString(Case.Bytes);
    if (Case.Kind == 3) {
      EXPECT_NE(cl_compiler_get_error_code(H.get()), 0u);
    }
  }
  for (int Missing : {0, 0x12345678})
    EXPECT_EQ(logOf(load(container(1, "abc"), cl_compiler_target(Missing)))
                  .find("No GPU has the number 0x"),
              0u);
}

TEST(Container, FailuresAreNotStored) {
  Compiler C;
  Handle Bad = C.compile("kernel void k( {"), Good = C.compile(Kernel);
  EXPECT_EQ(store(Bad), "");
  EXPECT_EQ(store(C.link({&Good}, "-create-library -unknown")), "");
  EXPECT_EQ(store(C.link({&Bad}, "")), "");
  EXPECT_NE(store(C.link({&Good}, "-create-library")), "");
}

TEST(Container, DamageIsReported) {
  Compiler C;
  Handle Module =
      C.compile("kernel void k(int i) { printf(\"%d %s\", i, \"text\"); }");
  const std::string Bytes = store(Module),
                    Program = store(C.link({&Module}, ""));
  EXPECT_EQ(logOf(load(Bytes.substr(0, Bytes.size() - 1))),
            "The stored data is damaged: its size is wrong");
  // The size of the data for printf precedes it, and is its third word, too.
  const size_t Text = Program.find("text");
  ASSERT_NE(Text, std::string::npos);
  bool HasFound = false;
  for (size_t At = Text & ~size_t(3); !HasFound && At > 16; At -= 4) {
    uint32_t Words[4];
    std::memcpy(Words, &Program[At], sizeof(Words));
    HasFound = Words[0] > sizeof(Words) && Words[0] == Words[3];
    if (HasFound) {
      std::string Damaged = Program;
      Damaged[At] -= 16;
      EXPECT_NE(cl_compiler_get_error_code(load(Damaged).get()), 0u);
    }
  }
  EXPECT_TRUE(HasFound);
  // Each error has a message.
  for (size_t Bit = 0; Bit < 8 * Program.size(); Bit += 7) {
    std::string Damaged = Program;
    Damaged[Bit / 8] ^= 1 << Bit % 8;
    Handle Loaded = load(Damaged);
    EXPECT_TRUE(!cl_compiler_get_error_code(Loaded.get()) ||
                !logOf(Loaded).empty())
        << Bit;
  }
}

TEST(Container, NullHandleHasNothing) {
  EXPECT_EQ(cl_compiler_query_handle_type(nullptr), CL_COMPILER_HANDLE_NONE);
  EXPECT_EQ(cl_compiler_get_error_code(nullptr), CL_COMPILER_NO_RESULT);
  EXPECT_EQ(cl_compiler_get_build_log(nullptr), nullptr);
  EXPECT_EQ(cl_compiler_handle_to_executable(nullptr), nullptr);
  EXPECT_EQ(store(nullptr), "");
  cl_compiler_free_handle(nullptr);
  cl_compiler_free_assembly(nullptr);
  cl_compiler_program_free_binary(nullptr);
  EXPECT_FALSE(cl_compiler_validate_precompiled_binary_obj_format_version(
      nullptr, 100, Chip, 0));
}

TEST(Container, DebugInformationMovesOutOfAnObject) {
  // A header whose table lists 32 sections; only the last, debug information,
  // has bytes.
  auto Word = [](std::string &S, size_t At, uint32_t Value) {
    std::memcpy(&S[At], &Value, 4);
  };
  constexpr uint32_t Table = 48, Entry = Table + 31 * 20, End = Table + 32 * 20;
  std::string Object(End + 8, 0);
  Word(Object, 20, Table);
  Word(Object, 24, 32);
  Word(Object, Entry, 31);
  Word(Object, Entry + 4, End);
  Word(Object, Entry + 8, 5);
  Object.replace(End, 8, "debugxyz");

  char *Bytes = nullptr;
  unsigned long Length = 0;
  EXPECT_EQ(
      cl_compiler_repackage_binary(&Object[0], Object.size(), &Bytes, &Length),
      0);
  EXPECT_EQ(std::string(Bytes, Length), "debug");
  EXPECT_EQ(Object.substr(End), "\0\0\0\0\0xyz"s);
  cl_compiler_program_free_binary(Bytes);

  char *const Untouched = Bytes;
  for (uint32_t Size : {0u, 0xFFFFFFF0u, 9u}) { // none, and two beyond the end
    Word(Object, Entry + 8, Size);
    Length = 7;
    EXPECT_EQ(cl_compiler_repackage_binary(&Object[0], Object.size(), &Bytes,
                                           &Length),
              0);
    EXPECT_EQ(Length, 0u);
    EXPECT_EQ(Bytes, Untouched);
  }
  EXPECT_EQ(cl_compiler_repackage_binary(&Object[0], 0, &Bytes, &Length), -1);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *Data, size_t Size);

TEST(Container, DamagedBytesAreHarmless) {
  auto Try = [](const std::string &Bytes) {
    LLVMFuzzerTestOneInput(reinterpret_cast<const uint8_t *>(Bytes.data()),
                           Bytes.size());
  };
  Compiler C;
  Handle Compiled = C.compile(Kernel, "-DN=1 -g");
  Handle Executable = C.link({&Compiled}, "-kstr-g"); // with source lines
  uint32_t Seed = 1;
  auto Random = [&](size_t Limit) {
    return (Seed = Seed * 1664525 + 1013904223) % Limit;
  };
  for (const std::string &Good : {store(Compiled), store(Executable)}) {
    ASSERT_GT(Good.size(), 24u);
    for (size_t Size = 0; Size < Good.size(); Size += 1 + Size / 64)
      Try(Good.substr(0, Size));
    Try(Good + std::string(1000, 'x'));
    for (int Round = 0; Round != 2000; ++Round) {
      std::string Bad = Good;
      Bad[Random(Bad.size())] ^= 1 << Random(8);
      if (Round % 2) // and a word that may be a size or an offset
        Bad.replace(Random(Bad.size() / 4) * 4, 4,
                    Round % 4 == 1 ? "\xff\xff\xff\xff" : "\xf0\xff\xff\x7f");
      Try(Bad);
    }
  }
}
