//===- PerformanceHint.cpp - Classify the workload of a program -----------===//

#include "CodeGen/Encode/Sections/PerformanceHint.h"
#include "CodeGen/Encode/ProgramFacts.h"

using namespace llvm;

/// Kinds of instructions that are frequent in a program.
enum PerformanceHint : uint32_t {
  WideArithmetic = 0x100,
  ElementaryFunctions = 0x200,
  MemoryAccesses = 0x400,
  Branches = 0x800,
  HalfArithmetic = 0x1000,
  Interpolation = 0x2000,
  NarrowTextures = 0x4000,
  Loops = 0x8000,
};

uint32_t llvm::getPerformanceHint(const KGPUProgramFacts &Facts,
                                  unsigned Footprint) {
  const auto &Main = Facts.Main;
  uint32_t Hint = 0;
  auto SetIf = [&Hint](uint32_t Bit, bool Condition) {
    Hint |= Condition ? Bit : 0;
  };
  if (const float Slots = Main.ALUSlots) {
    SetIf(WideArithmetic, Footprint > 12 && Main.HalfALUSlots / Slots < 0.5f);
    SetIf(ElementaryFunctions, Main.EFUSlots / Slots > 1.0f / 16);
    SetIf(MemoryAccesses, (Main.TextureInstrs + Main.LoadStoreInstrs) / Slots >
                              (Footprint <= 19 ? 1.0f / 32 : 1.0f / 48));
    SetIf(Branches, Main.BranchCost / Slots > 1.0f / 32);
    SetIf(HalfArithmetic, Main.HalfALUSlots / Slots > 1.0f / 16);
    SetIf(Interpolation, Main.BarySlots / Slots > 1.0f / 32);
  }
  SetIf(NarrowTextures,
        Main.TextureInstrs &&
            (Main.NarrowTextureInstrs + Main.ConvolutionInstrs) /
                    float(Main.TextureInstrs) >
                0.75f);
  SetIf(Loops, Main.HasBackwardBranch);
  return Hint;
}
