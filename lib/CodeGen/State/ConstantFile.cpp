//===- ConstantFile.cpp - Allocate constant registers ---------------------===//

#include "CodeGen/State/ConstantFile.h"
#include "Chip/TargetFeatures.h"
#include "Support/Recovery.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace llvm::KGPU;

/// The end of the components that \p For can allocate.
unsigned ConstantFile::getLimit(ConstantUse For) const {
  // Constants above this limit occupy local memory, which lowers occupancy:
  // that isn't profitable for literals and copies.
  constexpr unsigned ComponentsPerRegister = 4;
  const unsigned Cheap =
      std::min(Size, ComponentsPerRegister *
                         getTargetFeatureValue(KV_CONST_RAM_LIMIT_0));
  switch (For) {
  case ConstantUse::Buffer:
    return std::min(getLimit(ConstantUse::Copy), Filled);
  case ConstantUse::Copy:
    return Cheap - std::min(Cheap, Tables);
  case ConstantUse::Result:
    // The remaining four fifths are for literals and tables.
    return End + (Size - std::min(Size, End)) / 5;
  case ConstantUse::Data:
    return Size;
  case ConstantUse::Table:
    return std::min(Size, Filled);
  case ConstantUse::Literal:
    return std::min(Cheap, Filled);
  }
  KCLC_UNREACHABLE("an unknown use of constant registers");
}

unsigned ConstantFile::getRoom(ConstantUse For, unsigned Alignment) const {
  const unsigned First = alignTo(End, Alignment), Limit = getLimit(For);
  return Limit - std::min(Limit, First);
}

Optional<unsigned> ConstantFile::take(unsigned Count, ConstantUse For,
                                      unsigned Alignment) {
  if (getRoom(For, Alignment) < Count)
    return None;
  const unsigned First = alignTo(End, Alignment);
  End = First + Count;
  return First;
}
