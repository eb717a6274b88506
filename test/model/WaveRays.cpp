//===- WaveRays.cpp - Intersect rays with a tree --------------------------===//
//
// The format of the tree isn't known. So that tests detect wrong operands, the
// results are sums that depend on each of them.
//
//===----------------------------------------------------------------------===//

#include "Arithmetic.h"
#include "Wave.h"
#include "llvm/Support/Endian.h"

using namespace model;

/// Returns the node's first word, both numbers, and two weighted sums of the
/// ray's components.
void Wave::intersectRay(const Instruction &I) {
  Lanes Numbers[2] = {}, Ray[8] = {}, Result[5] = {};
  uint64_t Nodes[MaxLanes];
  addresses(I, Unit::Memory, Nodes);
  read(I.Source[0], 0, Unit::Memory, 0, Numbers[0]);
  readVector(I.Source[1], 8, Unit::Ray, Ray);
  read(I.Source[2], 0, Unit::Ray, 0, Numbers[1]);
  for (unsigned L = 0; L < MaxLanes; ++L) {
    if (!(Active >> L & 1))
      continue;
    const uint8_t *Node = locate(I, Nodes[L], 4, L);
    if (!Node)
      return;
    float Sums[2] = {};
    for (unsigned N = 0; N < 8; ++N)
      Sums[N / 4] += (N + 1) * asFloat(Ray[N].V[L]);
    Result[0].V[L] = llvm::support::endian::read32le(Node);
    Result[1].V[L] = Numbers[0].V[L];
    Result[2].V[L] = Numbers[1].V[L];
    Result[3].V[L] = asBits(Sums[0]);
    Result[4].V[L] = asBits(Sums[1]);
  }
  for (unsigned N = 0; N < 5; ++N)
    write(I.Destination[0], N, Unit::Ray, 0, Result[N]);
}

/// Adds a number to each register of the stack: its index, and one of the
/// ray's. Returns the weighted sum of the previous stack.
void Wave::traverseTree(const Instruction &I) {
  constexpr unsigned StackSize = 12;
  Lanes Stack[StackSize] = {}, Ray[3] = {}, Sum{};
  readVector(I.Source[0], StackSize, Unit::Memory, Stack);
  readVector(I.Source[1], 3, Unit::Memory, Ray);
  for (unsigned N = 0; N < StackSize; ++N)
    for (unsigned L = 0; L < MaxLanes; ++L) {
      Sum.V[L] += (N + 1) * Stack[N].V[L];
      Stack[N].V[L] += N + Ray[N % 3].V[L];
    }
  for (unsigned N = 0; N < StackSize; ++N)
    write(I.Destination[0], N, Unit::Memory, 0, Stack[N]);
  write(I.Destination[1], 0, Unit::Memory, 0, Sum);
}
