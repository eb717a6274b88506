//===- WaveAliases.cpp - Aliases of registers -----------------------------===//

#include "Wave.h"

using namespace model;

/// The first alias of a group has its size, in units of one constant or two
/// other operands.
void Wave::alias(const Instruction &I) {
  if (Aliases.empty())
    RemainingAliases = I.Count;
  RemainingAliases -= I.Source[0].Kind == File::Constant
                          ? I.NumSources
                          : (I.NumSources + 1) / 2;
  for (unsigned N = 0; N < I.NumSources; ++N) {
    const Operand &Name = I.Destination[N];
    if (findAlias(Name, Name.Number))
      return fail("a register has two aliases", Active);
    Aliases.push_back({Name, I.Source[N]});
  }
}

/// Returns the operand that replaces register \p Number in the file of \p O, or
/// null if it has no alias.
const Operand *Wave::findAlias(const Operand &O, unsigned Number) const {
  for (const Alias &A : Aliases)
    if (!O.Relative && A.Name.Kind == O.Kind && A.Name.Full == O.Full &&
        A.Name.Number == int(Number))
      return &A.Meaning;
  return nullptr;
}
