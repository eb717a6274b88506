//===- KernelFolderTest.cpp - Read the numbers of an index ----------------===//

#include "KernelFolder.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace model;

/// Returns the only kernel of an index with the text \p Index.
static KernelCase readIndex(StringRef Index) {
  SmallString<64> Folder;
  EXPECT_FALSE(sys::fs::createUniqueDirectory("kernels", Folder));
  const std::string File = (Folder + "/index.json").str();
  std::error_code Error;
  raw_fd_ostream(File, Error) << Index;
  Expected<std::vector<KernelCase>> Kernels = readKernelFolder(Folder);
  sys::fs::remove(File);
  sys::fs::remove(Folder);
  if (Kernels)
    return Kernels->front();
  ADD_FAILURE() << toString(Kernels.takeError());
  return {};
}

TEST(KernelFolder, ReadsNumbersOfAnyLength) {
  const KernelCase K = readIndex(R"({"kernels": [{
    "options": "-D \"LONG=12345678901234567890\" -DMORE=12345678901234567890",
    "global": [1], "local": [1], "args": [
    {"kind": "value", "type": "ulong", "count": 3, "init":
     ["values", 18446744073709551615, -9223372036854775808, 1e3]},
    {"kind": "value", "type": "double", "count": 5, "init":
     ["values", 0.0024776512291282415, -123456789012345678.25,
      1234567890123456789e-19, 1.2345678901234567890E+20,
      100000000000000000000000]}]}]})");
  ASSERT_EQ(K.Problem, "");
  EXPECT_EQ(K.Options,
            "-D \"LONG=12345678901234567890\" -DMORE=12345678901234567890");
  ASSERT_EQ(K.Arguments.size(), 2u);
  const std::vector<uint8_t> Integers = K.Arguments[0].initialBytes(),
                             Floats = K.Arguments[1].initialBytes();
  const uint64_t ExpectedIntegers[] = {~0ull, 1ull << 63, 1000};
  for (unsigned N = 0; N != 3; ++N)
    EXPECT_EQ(support::endian::read64le(&Integers[8 * N]), ExpectedIntegers[N]);
  const double ExpectedFloats[] = {
      0.0024776512291282415, -123456789012345678.25, 0.1234567890123456789,
      1.2345678901234567890E+20, 1e23};
  for (unsigned N = 0; N != 5; ++N)
    EXPECT_EQ(BitsToDouble(support::endian::read64le(&Floats[8 * N])),
              ExpectedFloats[N]);
}
