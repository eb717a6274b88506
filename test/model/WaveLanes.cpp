//===- WaveLanes.cpp - Exchange values between lanes ----------------------===//

#include "Wave.h"

using namespace model;

/// Reads the value of one lane, which can be inactive, in all lanes.
void Wave::readFromLane(const Instruction &I, unsigned Step, Unit U,
                        unsigned Cycle, Lanes &To) {
  uint32_t From = I.Lane.Immediate;
  if (I.Lane.Kind == File::A0)
    From = readA0(U, Cycle).V[llvm::countTrailingZeros(Active)];
  if (From >= P.WaveSize)
    return fail("no lane " + std::to_string(From), Active);
  const LaneMask All = Active;
  Active = LaneMask(1) << From;
  read(I.Source[0], Step, U, Cycle, To, /*MayBeUndefined=*/true);
  Active = All;
  std::fill(std::begin(To.V), std::end(To.V), uint32_t(To.V[From]));
}

/// Lanes in the upper half of a cluster read the value of the last active lane
/// in the lower half. The destination isn't changed in other lanes.
void Wave::broadcast(const Instruction &I) {
  const LaneMask All = Active, HalfCluster = (LaneMask(1) << I.Count / 2) - 1;
  Lanes Value, Result{};
  read(I.Source[0], 0, Unit::Texture, 0, Value);
  Active = 0;
  for (unsigned L = 0; L < MaxLanes; ++L) {
    const LaneMask Lower = All & HalfCluster << L / I.Count * I.Count;
    if (!(All >> L & 1) || L % I.Count < I.Count / 2 || !Lower)
      continue;
    Result.V[L] = Value.V[63 - llvm::countLeadingZeros(Lower)];
    Active |= LaneMask(1) << L;
  }
  write(I.Destination[0], 0, Unit::Texture, 0, Result);
  Active = All;
}

/// Returns the lane that \p Lane reads from in its block of \p Size lanes, or
/// \p Lane if that is outside of the block.
static unsigned getSource(ShuffleMode Mode, int Lane, int Index, int Size) {
  const int Place = Lane % Size;
  int From = Place;
  switch (Mode) {
  case ShuffleMode::Index:
    From = Index;
    break;
  case ShuffleMode::Xor:
    From = Place ^ Index;
    break;
  case ShuffleMode::Up:
    From = Place - Index;
    break;
  case ShuffleMode::Down:
    From = Place + Index;
    break;
  case ShuffleMode::RotateUp:
    From = (Place - Index) & (Size - 1);
    break;
  case ShuffleMode::RotateDown:
    From = (Place + Index) & (Size - 1);
    break;
  }
  return From < 0 || From >= Size ? Lane : Lane - Place + From;
}

void Wave::shuffle(const Instruction &I) {
  const Unit U = Unit::Local;
  Lanes Value, Index, Result{};
  read(I.Source[0], 0, U, 0, Value);
  read(I.Index, 0, U, 0, Index);
  const unsigned Size = I.Count ? I.Count : P.WaveSize;
  for (unsigned L = 0; L < MaxLanes; ++L)
    if (Active >> L & 1)
      Result.V[L] = Value.V[getSource(I.Shuffle, L, Index.V[L], Size)];
  write(I.Destination[0], 0, U, 0, Result);
}
