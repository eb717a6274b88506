//===- HoistPacket.h - A texture fetch with what it needs -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_PRESSURE_HOISTPACKET_H
#define KCLC_CODEGEN_PRESSURE_HOISTPACKET_H

#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"

namespace llvm {
class MachineBasicBlock;
class MachineInstr;

namespace KGPU {

/// A fetch that can move to an earlier block.
struct TexHoistPacket {
  MachineInstr *TexMI;
  /// The fetch, and the instructions of its block that compute its operands.
  SmallSetVector<MachineInstr *, 16> TexChain;
  /// What the address register A1 has for the fetch; null if it needs nothing.
  MachineInstr *AddressMove = nullptr;
  /// Where the other operands come from.
  SmallPtrSet<const MachineBasicBlock *, 4> DefBlocks;
  /// Blocks that could take it, the nearest first.
  SmallVector<MachineBasicBlock *, 4> Targets;
  bool HasMoved = false;
};

/// Whether \p MI reads texels or samples of an image that nobody writes, with
/// nothing but coordinates and a level.
bool isHoistableFetch(const MachineInstr &MI);

/// Collects what has to move with the packet's fetch. False if it has to stay.
bool collectChain(TexHoistPacket &Packet);

/// Moves the chain in front of the branch that ends \p To, in its order.
void hoist(const TexHoistPacket &Packet, MachineBasicBlock &To);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PRESSURE_HOISTPACKET_H
