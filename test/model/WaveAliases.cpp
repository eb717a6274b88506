//===- WaveAliases.cpp - Other names of registers -------------------------===//

#include "Wave.h"

using namespace model;

/// The first of a group says how much room it takes: constants need it for
/// each of them, all others for two.
void Wave::alias(const Instruction &I) {
  if (Aliases.empty())
    AnnouncedAliases = I.Count;
  AnnouncedAliases -= I.Source[0].Kind == File::Constant
                          ? I.NumSources
                          : (I.NumSources + 1) / 2;
  for (unsigned N = 0; N < I.NumSources; ++N)
    Aliases.push_back({I.Destination[N], I.Source[N]});
}

/// What register \p Number of the file of \p O stands for, if not for itself.
const Operand *Wave::findAlias(const Operand &O, unsigned Number) const {
  for (const Alias &A : Aliases)
    if (!O.Relative && A.Name.Kind == O.Kind && A.Name.Full == O.Full &&
        A.Name.Number == int(Number))
      return &A.Meaning;
  return nullptr;
}
