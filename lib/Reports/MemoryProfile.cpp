//===- MemoryProfile.cpp - What loads, stores and atomics count -----------===//

#include "Reports/WordProfile.h"

using namespace llvm;
using namespace MultiRun;

namespace {
/// A kind of memory instruction.
struct MemoryRows {
  Stat Instruction = Stat::Count;
  Stat Bytes = Stat::Count;
  enum { Neither, Load, Store } Direction = Neither;
  /// Where the number of elements stands.
  enum { Length, Global, ShortLength, Constants, One } Amount = ShortLength;
  /// Adds a base and an index by itself.
  bool ComputesAddress = false;
  /// Has no row for the preamble.
  bool MainOnly = false;
};
} // namespace

/// The kind by the opcode and the flags that choose between forms.
static MemoryRows getMemoryRows(uint64_t Word, unsigned Opcode,
                                uint32_t Architecture) {
  using F = CInstrIsaLDST;
  using M = MemoryRows;
  const bool Flag0 = F::Src0Rel.get(Word), Flag52 = F::DstMode.get(Word);
  const bool Indexed = F::Src0Imm.get(Word);
  switch (Opcode) {
  case 0:
    if (Flag0 && Flag52)
      return {Stat::L_ldgk, Stat::B_ldgksize, M::Load, M::Length, Indexed};
    if (Indexed)
      return {Stat::L_ldga, Stat::B_ldgasize, M::Load, M::Global, true};
    return {Stat::L_ldg, Stat::B_ldgsize, M::Load, M::Global};
  case 1:
    return {Stat::L_ldl, Stat::B_ldlsize, M::Load, M::Length};
  case 2:
    return {Stat::L_ldp, Stat::B_ldpsize, M::Load, M::Length};
  case 3:
    if (Flag52)
      return {Stat::L_stga, Stat::B_stgasize, M::Store, M::Global, true};
    return {Stat::L_stg, Stat::B_stgsize, M::Store, M::Global};
  case 4:
    return {Stat::L_stl, Stat::B_stlsize, M::Store, M::Length};
  case 5:
    return {Stat::L_stp, Stat::B_stpsize, M::Store, M::Length};
  case 6:
    if (Flag0)
      return {Stat::L_ldiba, Stat::B_ldibasize, M::Load, M::ShortLength, true};
    return {Stat::L_ldib, Stat::B_ldibsize, M::Load};
  case 7:
    return {Stat::L_g2l, Stat::Count, M::Neither, M::Length};
  case 8:
    return {Stat::L_l2g, Stat::Count, M::Neither, M::Length};
  case 10:
    return {Stat::L_ldlw, Stat::B_ldlwsize, M::Load, M::Length};
  case 11:
    return {Stat::L_stlw, Stat::B_stlwsize, M::Store, M::Length};
  case 12:
    return {Stat::L_ldgen, Stat::B_ldgensize, M::Load, M::Length};
  case 13:
    return {Stat::L_stgen, Stat::B_stgensize, M::Store, M::Length};
  case 14:
    return {Architecture == Mk5 ? Stat::L_ray_int : Stat::Count, Stat::Count,
            M::Neither, M::One};
  case 27:
    if (Flag0)
      return {Stat::L_ldgb, Stat::B_ldgbsize, M::Load};
    return {Stat::L_ldgba, Stat::B_ldgbasize, M::Load, M::ShortLength, true};
  case 28:
    return {Stat::L_stc, Stat::B_stcsize, M::Store};
  case 29:
    if (Flag0)
      return {Stat::L_stiba, Stat::B_stibasize, M::Store, M::ShortLength, true};
    return {Stat::L_stib, Stat::B_stibsize, M::Store};
  case 30:
    if (Flag52)
      return {Stat::L_ldck, Stat::Count, M::Load, M::Constants};
    return {Stat::L_ldca, Stat::B_ldcasize, M::Load, M::ShortLength, true};
  case 31:
    return {Stat::L_ldlv, Stat::B_ldlvsize, M::Load, M::Length};
  case 32:
    return {Stat::L_pipr, Stat::Count, M::Neither, M::ShortLength, false, true};
  case 33:
    return {Stat::L_pipc, Stat::Count, M::Neither, M::ShortLength, false, true};
  case 34:
    return {Stat::L_emit, Stat::Count, M::Neither, M::ShortLength, false, true};
  case 36:
    return {Stat::L_getspid, Stat::Count, M::Neither,
            M::ShortLength,  false,       true};
  case 37:
    return {Stat::L_getwid, Stat::Count, M::Neither,
            M::ShortLength, false,       true};
  default:
    break;
  }
  if (Opcode < 16 || Opcode > 26)
    return {};
  const auto Amount = F::Src2Type.get(Word) ? M::ShortLength : M::One;
  if (Flag0 && Flag52)
    return {Stat::L_atomicga, Stat::Count, M::Neither, Amount, true};
  return {Flag52 ? Stat::L_atomicg : Stat::L_atomicl, Stat::Count, M::Neither,
          Amount};
}

void WordProfile::profileLDSTInstruction() {
  using F = CInstrIsaLDST;
  constexpr BitField ExtendedOpCode{F::ExtendedOpCode.First, 7};
  const bool IsExtended = get(F::Src2Type) && get(F::Src0Imm);
  const MemoryRows Rows = getMemoryRows(
      Word, get(IsExtended ? ExtendedOpCode : F::OpCode), Stats.Architecture);
  const unsigned Elements =
      Rows.Amount == MemoryRows::Length        ? get(F::Src1)
      : Rows.Amount == MemoryRows::Global      ? get(F::Count)
      : Rows.Amount == MemoryRows::ShortLength ? get(F::DataLength) + 1
      : Rows.Amount == MemoryRows::Constants   ? get(F::Dst) + 1
                                               : 1;
  add(Stat::LoadsStores);
  addOperations(Stat::LoadsStores, Elements);
  if (Rows.MainOnly && !isInKnownMainBody())
    return;
  if (Rows.Instruction != Stat::Count) {
    add(Rows.Instruction);
    addOperations(Rows.Instruction, Elements);
  }
  add(Stat::L_addrcalc, Rows.ComputesAddress);
  if (Rows.Direction == MemoryRows::Neither)
    return;
  static constexpr uint8_t ElementSizes[] = {2, 4, 2, 4, 2, 4, 1, 1};
  const unsigned Bytes = ElementSizes[get(F::LdstType)] * Elements;
  if (Rows.Bytes != Stat::Count)
    add(Rows.Bytes, Bytes);
  add(Rows.Direction == MemoryRows::Load ? Stat::B_memory_ldAllsize
                                         : Stat::B_memory_stAllsize,
      Bytes);
}
