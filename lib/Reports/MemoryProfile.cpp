//===- MemoryProfile.cpp - Count loads, stores and atomics ----------------===//

#include "Formats/HardwareOpcodes.h"
#include "Reports/WordProfile.h"

using namespace llvm;
using namespace MultiRun;

namespace {
/// The statistics that an instruction belongs to.
struct MemoryRows {
  Stat Instruction = Stat::Count;
  Stat Bytes = Stat::Count;
  enum { Neither, Load, Store } Direction = Neither;
  /// The field with the number of elements.
  enum { Length, Global, ShortLength, Constants, One } Amount = ShortLength;
  /// The hardware adds a base and an index.
  bool ComputesAddress = false;
  /// Not counted in the preamble.
  bool MainOnly = false;
};

/// Flags of the instruction word that distinguish the variants of an opcode.
enum FormFlag : uint8_t { Plain = 0, Flag0 = 1, Flag52 = 2, Indexed = 4 };

struct MemoryForm {
  LDST_OPCODE Opcode;
  unsigned Needed; ///< Flags.
  MemoryRows Rows;
};
} // namespace

using M = MemoryRows;

/// Of the entries for an opcode, the first one applies whose flags are all set.
static constexpr MemoryForm Forms[] = {
    {LDST_LDG,
     Flag0 | Flag52 | Indexed,
     {Stat::L_ldgk, Stat::B_ldgksize, M::Load, M::Length, true}},
    {LDST_LDG,
     Flag0 | Flag52,
     {Stat::L_ldgk, Stat::B_ldgksize, M::Load, M::Length}},
    {LDST_LDG,
     Indexed,
     {Stat::L_ldga, Stat::B_ldgasize, M::Load, M::Global, true}},
    {LDST_LDG, Plain, {Stat::L_ldg, Stat::B_ldgsize, M::Load, M::Global}},
    {LDST_LDL, Plain, {Stat::L_ldl, Stat::B_ldlsize, M::Load, M::Length}},
    {LDST_LDP, Plain, {Stat::L_ldp, Stat::B_ldpsize, M::Load, M::Length}},
    {LDST_STG,
     Flag52,
     {Stat::L_stga, Stat::B_stgasize, M::Store, M::Global, true}},
    {LDST_STG, Plain, {Stat::L_stg, Stat::B_stgsize, M::Store, M::Global}},
    {LDST_STL, Plain, {Stat::L_stl, Stat::B_stlsize, M::Store, M::Length}},
    {LDST_STP, Plain, {Stat::L_stp, Stat::B_stpsize, M::Store, M::Length}},
    {LDST_LDIB,
     Flag0,
     {Stat::L_ldiba, Stat::B_ldibasize, M::Load, M::ShortLength, true}},
    {LDST_LDIB, Plain, {Stat::L_ldib, Stat::B_ldibsize, M::Load}},
    {LDST_G2L, Plain, {Stat::L_g2l, Stat::Count, M::Neither, M::Length}},
    {LDST_L2G, Plain, {Stat::L_l2g, Stat::Count, M::Neither, M::Length}},
    {LDST_LDLW, Plain, {Stat::L_ldlw, Stat::B_ldlwsize, M::Load, M::Length}},
    {LDST_STLW, Plain, {Stat::L_stlw, Stat::B_stlwsize, M::Store, M::Length}},
    {LDST_LDGEN, Plain, {Stat::L_ldgen, Stat::B_ldgensize, M::Load, M::Length}},
    {LDST_STGEN,
     Plain,
     {Stat::L_stgen, Stat::B_stgensize, M::Store, M::Length}},
    {LDST_RAY_INT, Plain, {Stat::L_ray_int, Stat::Count, M::Neither, M::One}},
    {LDST_LDGB, Flag0, {Stat::L_ldgb, Stat::B_ldgbsize, M::Load}},
    {LDST_LDGB,
     Plain,
     {Stat::L_ldgba, Stat::B_ldgbasize, M::Load, M::ShortLength, true}},
    {LDST_STC, Plain, {Stat::L_stc, Stat::B_stcsize, M::Store}},
    {LDST_STIB,
     Flag0,
     {Stat::L_stiba, Stat::B_stibasize, M::Store, M::ShortLength, true}},
    {LDST_STIB, Plain, {Stat::L_stib, Stat::B_stibsize, M::Store}},
    {LDST_LDC, Flag52, {Stat::L_ldck, Stat::Count, M::Load, M::Constants}},
    {LDST_LDC,
     Plain,
     {Stat::L_ldca, Stat::B_ldcasize, M::Load, M::ShortLength, true}},
    {LDST_LDLV, Plain, {Stat::L_ldlv, Stat::B_ldlvsize, M::Load, M::Length}},
    {LDST_PIPR,
     Plain,
     {Stat::L_pipr, Stat::Count, M::Neither, M::ShortLength, false, true}},
    {LDST_PIPC,
     Plain,
     {Stat::L_pipc, Stat::Count, M::Neither, M::ShortLength, false, true}},
    {LDST_EMIT,
     Plain,
     {Stat::L_emit, Stat::Count, M::Neither, M::ShortLength, false, true}},
    {LDST_GETSPID,
     Plain,
     {Stat::L_getspid, Stat::Count, M::Neither, M::ShortLength, false, true}},
    {LDST_GETWID,
     Plain,
     {Stat::L_getwid, Stat::Count, M::Neither, M::ShortLength, false, true}},
};

static MemoryRows getAtomicRows(uint64_t Word, unsigned Flags) {
  const auto Amount =
      CInstrIsaLDST::Src2Type.get(Word) ? M::ShortLength : M::One;
  if ((Flags & Flag0) && (Flags & Flag52))
    return {Stat::L_atomicga, Stat::Count, M::Neither, Amount, true};
  return {Flags & Flag52 ? Stat::L_atomicg : Stat::L_atomicl, Stat::Count,
          M::Neither, Amount};
}

/// Returns the statistics of an opcode and its flags.
static MemoryRows getMemoryRows(uint64_t Word, unsigned Opcode,
                                uint32_t Architecture) {
  using F = CInstrIsaLDST;
  const unsigned Flags = (F::Src0Rel.get(Word) ? Flag0 : Plain) |
                         (F::DstMode.get(Word) ? Flag52 : Plain) |
                         (F::Src0Imm.get(Word) ? Indexed : Plain);
  if (Opcode >= LDST_ATOMIC_FIRST && Opcode <= LDST_ATOMIC_LAST)
    return getAtomicRows(Word, Flags);
  for (const MemoryForm &Form : Forms) {
    if (Form.Opcode != Opcode || (Form.Needed & ~Flags))
      continue;
    MemoryRows Rows = Form.Rows;
    // Only Mk5 has this statistic.
    if (Rows.Instruction == Stat::L_ray_int && Architecture != Mk5)
      Rows.Instruction = Stat::Count;
    return Rows;
  }
  return {};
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
