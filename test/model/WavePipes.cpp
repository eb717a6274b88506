//===- WavePipes.cpp - Pipe instructions ----------------------------------===//

#include "Wave.h"
#include "llvm/Support/Endian.h"

using namespace model;
namespace endian = llvm::support::endian;

namespace {

/// The words of a pipe argument.
struct Ring {
  uint32_t Capacity, Size;
  uint64_t Address;
};

/// The header of a pipe, before its packets.
struct Header {
  uint32_t First, Count, Reserved, Open;

  void reserve(const Ring &R, uint32_t Packets, bool ToWrite) {
    const uint32_t Available = ToWrite ? R.Capacity - Count : Count;
    if (!Packets || Available - Reserved < Packets)
      return;
    Reserved += Packets;
    ++Open;
  }
  /// The last commit transfers the packets of all open reservations.
  void commit(const Ring &R, bool ToWrite) {
    if (--Open)
      return;
    Count += ToWrite ? Reserved : -Reserved;
    if (!ToWrite)
      First = (First + Reserved) & (R.Size - 1);
    Reserved = 0;
  }
};

} // namespace

/// Lanes access the pipe one after the other.
void Wave::pipe(const Instruction &I) {
  const Unit U = Unit::Memory;
  constexpr unsigned NumWords = 4;
  Lanes Words[NumWords] = {}, Packets{}, Result[NumWords] = {};
  Operand Pipe = I.Source[0];
  Pipe.Advances = true;
  for (unsigned N = 0; N < NumWords; ++N)
    read(Pipe, N, U, 0, Words[N]);
  const bool Reserves = I.Code == Op::PipR;
  if (Reserves)
    read(I.Source[1], 0, U, 0, Packets);
  for (unsigned L = 0; L < MaxLanes; ++L) {
    if (!(Active >> L & 1))
      continue;
    const uint64_t High = P.Encoding.Addresses64 ? Words[3].V[L] : 0;
    const Ring R = {Words[0].V[L], Words[1].V[L], Words[2].V[L] | High << 32};
    uint8_t *Memory = Global.access(R.Address, sizeof(Header));
    if (!Memory)
      return fail("no pipe: " + Global.explain(R.Address), LaneMask(1) << L);
    Header H = {endian::read32le(Memory), endian::read32le(Memory + 4),
                endian::read32le(Memory + 8), endian::read32le(Memory + 12)};
    const uint32_t Before[] = {H.First, H.Count, H.Reserved, H.Open};
    for (unsigned N = 0; N < NumWords; ++N)
      Result[N].V[L] = Before[N];
    if (Reserves)
      H.reserve(R, Packets.V[L], I.WritesPipe);
    else if (H.Open)
      H.commit(R, I.WritesPipe);
    else
      return fail("commits packets without a reservation", LaneMask(1) << L);
    const uint32_t After[] = {H.First, H.Count, H.Reserved, H.Open};
    for (unsigned N = 0; N < NumWords; ++N)
      endian::write32le(Memory + 4 * N, After[N]);
  }
  for (unsigned N = 0; Reserves && N < NumWords; ++N)
    write(I.Destination[0], N, U, 0, Result[N]);
  Pending.store(U, Active);
}
