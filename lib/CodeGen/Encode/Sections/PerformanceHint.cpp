//===- PerformanceHint.cpp - What kind of work a program mostly does ------===//

#include "CodeGen/Encode/Sections/PerformanceHint.h"
#include "CodeGen/Encode/ProgramFacts.h"

using namespace llvm;

uint32_t llvm::getPerformanceHint(const KGPUProgramFacts &Facts,
                                  unsigned Footprint) {
  const auto &Main = Facts.Main;
  uint32_t Hint = 0;
  auto SetIf = [&Hint](uint32_t Bit, bool Condition) {
    Hint |= Condition ? Bit : 0;
  };
  if (const float Slots = Main.ALUSlots) {
    SetIf(0x100, Footprint > 12 && Main.HalfALUSlots / Slots < 0.5f);
    SetIf(0x200, Main.EFUSlots / Slots > 1.0f / 16);
    SetIf(0x400, (Main.TextureInstrs + Main.LoadStoreInstrs) / Slots >
                     (Footprint <= 19 ? 1.0f / 32 : 1.0f / 48));
    SetIf(0x800, Main.BranchCost / Slots > 1.0f / 32);
    SetIf(0x1000, Main.HalfALUSlots / Slots > 1.0f / 16);
    SetIf(0x2000, Main.BarySlots / Slots > 1.0f / 32);
  }
  SetIf(0x4000, Main.TextureInstrs &&
                    (Main.NarrowTextureInstrs + Main.ConvolutionInstrs) /
                            float(Main.TextureInstrs) >
                        0.75f);
  SetIf(0x8000, Main.HasBackwardBranch);
  return Hint;
}
