#include "CodeGen/Encode/Sections/ConstantImage.h"
#include "IR/KContext.h"
#include "Support/Recovery.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

using namespace llvm;

static constexpr const char *Globals = R"(
target datalayout = "e-p:32:32-p1:64:64"
@halves = constant [3 x half] [half 0xH3C00, half 0xH4000, half 0xH4200]
@mixed = constant { i8, i32, <3 x i16>, i64 }
  { i8 1, i32 -1, <3 x i16> <i16 2, i16 3, i16 4>, i64 81985529216486895 }
@double = constant double 1.5
@target = addrspace(1) global [4 x i32] zeroinitializer
@pointer = addrspace(1) global { i32, i32 addrspace(1)* }
  { i32 7, i32 addrspace(1)* getelementptr ([4 x i32],
      [4 x i32] addrspace(1)* @target, i32 0, i32 3) }
@narrow = addrspace(1) global i16
  ptrtoint ([4 x i32] addrspace(1)* @target to i16)
)";

struct ConstantImage : testing::Test {
  ConstantImage() {
    SMDiagnostic Error;
    M = parseAssemblyString(Globals, Error, Context);
  }
  const Constant &get(const char *Name) {
    return *M->getNamedGlobal(Name)->getInitializer();
  }
  std::vector<uint8_t> inMemory(const char *Name,
                                std::vector<KGPURelocation> *Relocs = nullptr) {
    const std::string Bytes =
        getMemoryImage(get(Name), M->getDataLayout(), Relocs);
    return {Bytes.begin(), Bytes.end()};
  }
  KContext Context;
  std::unique_ptr<Module> M;
};

TEST_F(ConstantImage, MemoryHasTheLayoutOfTheType) {
  using Bytes = std::vector<uint8_t>;
  EXPECT_EQ(inMemory("halves"), (Bytes{0, 0x3C, 0, 0x40, 0, 0x42, 0, 0}));
  EXPECT_EQ(inMemory("double"), (Bytes{0, 0, 0, 0, 0, 0, 0xF8, 0x3F}));
  EXPECT_EQ(inMemory("mixed"),
            (Bytes{1, 0, 0, 0,    0xFF, 0xFF, 0xFF, 0xFF, 2,    0,    3,   0, 4,
                   0, 0, 0, 0xEF, 0xCD, 0xAB, 0x89, 0x67, 0x45, 0x23, 0x01}));
}

TEST_F(ConstantImage, AddressesAreLeftToTheRuntime) {
  std::vector<KGPURelocation> Relocs;
  const std::vector<uint8_t> Bytes = inMemory("pointer", &Relocs);
  ASSERT_EQ(Relocs.size(), 1u);
  EXPECT_EQ(Relocs[0].Target, M->getNamedGlobal("target"));
  EXPECT_EQ(Relocs[0].Location, 8u);
  EXPECT_EQ(Bytes[8], 12);
  // Without relocations, an address is an error.
  EXPECT_FALSE(sys::runRecoverable([&] { inMemory("pointer"); }));
  // So is an address that doesn't fit.
  EXPECT_FALSE(sys::runRecoverable([&] { inMemory("narrow", &Relocs); }));
}
