//===- InstrProfiler.cpp - Counts the instructions of a program -----------===//

#include "Reports/InstrProfiler.h"
#include "Assembler/InstructionWord.h"
#include "CodeGen/Encode/ObjectFormat.h"
#include "Program/ObjectSections.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace MultiRun;

namespace {

enum Generation : uint32_t { Mk4 = 3, Mk5 = 4, Mk6 = 5 };

enum WordClass {
  FlowClass,
  MoveClass,
  ALU2Class,
  ALU3Class,
  EFUClass,
  TextureClass,
  MemoryClass,
  SyncClass
};

/// Counts one word.
class WordProfile {
public:
  WordProfile(uint64_t Word, StaticOBJStats &Stats, KGPUProfilerStatus *Status)
      : Word(Word), Stats(Stats), Status(Status),
        Class(WordClass(CInstrIsa::Class.get(Word))), Operations(getWeight()) {}

  void run();

private:
  uint64_t get(BitField F) const { return F.get(Word); }
  unsigned getWeight() const;

  StaticOBJStats::Region &region() {
    return Status && Status->InPreamble ? Stats.Preamble : Stats.Main;
  }
  /// Some counters only mean something where the place of a word is known.
  bool isInKnownMainBody() const { return Status && !Status->InPreamble; }
  bool isLocked() const { return Status && Status->Locked.Instructions; }

  void add(Stat S, unsigned N = 1) { region()[S].Instructions += N; }
  void addOperations(Stat S, unsigned N) { region()[S].Operations += N; }
  void count(Stat S) {
    add(S);
    addOperations(S, Operations);
  }
  /// The place of this instruction in the main body.
  uint32_t getPosition() const {
    return Stats.Main[Stat::AllInstructions].Instructions - 1;
  }

  void profileFlow();
  void profileMarkedFlow(unsigned Opcode);
  void profileMove();
  void profileALUTwoSource();
  bool isHalfALU3() const;
  void profileALUThreeSource();
  bool hasBankConflict(bool IsHalf) const;
  void countPostNOPs(BitField High);
  void profileTexInstruction();
  void countSampleModifiers(unsigned Opcode, bool IsDynamic);
  void profileLDSTInstruction();
  void profileSyncInstruction();
  void followSyncFlags();
  void followLock();

  const uint64_t Word;
  StaticOBJStats &Stats;
  KGPUProfilerStatus *const Status;
  const WordClass Class;
  const unsigned Operations;
};

} // namespace

/// How many operations the hardware makes of the word.
unsigned WordProfile::getWeight() const {
  const bool HasPlainBranches = Stats.Architecture >= Mk6;
  switch (Class) {
  case FlowClass:
    using Flow = CInstrIsaFLOW;
    return HasPlainBranches && get(Flow::OpCode) == 1 && !get(Flow::OpCodeHigh)
               ? 1
               : get(Flow::NopCount) + 1;
  case ALU3Class:
    using ALU3 = CInstrIsaALU3;
    return HasPlainBranches && get(ALU3::OpCodeHigh) && get(ALU3::OpCode) == 1
               ? 1
               : get(ALU3::Repeat) + 1;
  case MoveClass:
  case ALU2Class:
  case EFUClass:
    return get(CInstrIsa::Repeat) + 1;
  case TextureClass:
    return countPopulation(get(CInstrIsaTEX::WrMask));
  default:
    return 1;
  }
}

void WordProfile::run() {
  add(Stat::AllInstructions);
  switch (Class) {
  case FlowClass:
    profileFlow();
    break;
  case MoveClass:
    profileMove();
    break;
  case ALU2Class:
    profileALUTwoSource();
    break;
  case ALU3Class:
    profileALUThreeSource();
    break;
  case EFUClass: {
    const unsigned Opcode = get(CInstrIsaEFU::OpCode);
    count(Opcode >= 9 && Opcode <= 11 ? Stat::HalfEFUs : Stat::EFUs);
    break;
  }
  case TextureClass:
    profileTexInstruction();
    count(Stat::TextureInstrs);
    break;
  case MemoryClass:
    profileLDSTInstruction();
    break;
  case SyncClass:
    profileSyncInstruction();
    add(Stat::SyncInstrs);
    break;
  }
  followSyncFlags();
  followLock();
  if (Class <= EFUClass)
    add(Stat::ShortSyncFlags, get(CInstrIsa::SyncShort));
  addOperations(Stat::AllInstructions, Operations);
}

void WordProfile::followSyncFlags() {
  const bool Waits = get(CInstrIsa::Sync);
  add(Stat::LongSyncFlags, Waits);
  if (!Waits || !isInKnownMainBody())
    return;
  constexpr unsigned PreambleEnd = 8;
  const bool EndsPreamble = Class == FlowClass &&
                            get(CInstrIsaFLOW::OpCode) == PreambleEnd &&
                            get(CInstrIsaFLOW::OpCodeHigh);
  if (int32_t(Stats.Main[Stat::EIPosition].Instructions) == -1 && !EndsPreamble)
    add(Stat::SYBeforeEiPos);
  if (isLocked())
    add(Stat::SYInLockRegion);
}

/// The instruction that gives the lock back ends a locked region.
void WordProfile::followLock() {
  if (!isLocked() || Class > EFUClass || !get(CInstrIsa::Unlock))
    return;
  if (isInKnownMainBody()) {
    const auto &All = Stats.Main[Stat::AllInstructions];
    add(Stat::LockRegion, All.Instructions - Status->Locked.Instructions);
    addOperations(Stat::LockRegion, All.Operations - Status->Locked.Operations);
  }
  Status->Locked = {};
}

//===----------------------------------------------------------------------===//
// Flow and moves
//===----------------------------------------------------------------------===//

void WordProfile::profileFlow() {
  using F = CInstrIsaFLOW;
  const unsigned Opcode = get(F::OpCode);
  if (get(F::OpCodeHigh) && (Opcode == 1 || Opcode == 2 || Opcode == 7 ||
                             Opcode == 8 || Opcode == 11 || Opcode == 12))
    return profileMarkedFlow(Opcode);
  if (Opcode == 0) {
    count(Stat::TotalNOPs);
    count(Stat::NOPs);
    Stats.Main[Stat::EQCount].Instructions += get(F::NopFlag48);
    if (get(F::NopFlags[0]))
      Stats.Main[Stat::EOLMPosition].Instructions = getPosition();
    if (get(F::NopFlags[1]))
      Stats.Main[Stat::EOGMPosition].Instructions = getPosition();
    return;
  }
  add(Stat::FlowInstrs, Operations);
  switch (Opcode) {
  case 1: {
    static constexpr Stat Kinds[] = {Stat::BRAOInstrs, Stat::BRAAInstrs,
                                     Stat::BRACInstrs};
    const unsigned Kind = get(F::BrType);
    if (Kind >= 1 && Kind <= 3)
      add(Kinds[Kind - 1], Operations);
    LLVM_FALLTHROUGH;
  }
  case 2: // a jump
    if (isInKnownMainBody() && int32_t(get(F::Target)) < 0)
      add(Stat::LoopBackedges);
    return;
  case 5: // a kill
    Stats.Main[Stat::T_befkill].Instructions =
        isInKnownMainBody() ? Stats.Main[Stat::TextureInstrs].Instructions : 0;
    return;
  case 6: // the end
    if (int32_t(Stats.Main[Stat::EIPosition].Instructions) == -1)
      Stats.Main[Stat::SYBeforeEiPos].Instructions = 0;
    return;
  case 13:
    return add(Stat::PREDTInstrs, Operations);
  case 14:
    return add(Stat::PREDFInstrs, Operations);
  case 15:
    return add(Stat::PREDEInstrs, Operations);
  }
}

/// Flow instructions with the high bit of the opcode.
void WordProfile::profileMarkedFlow(unsigned Opcode) {
  Stat Counter = Stat::FlowInstrs;
  switch (Opcode) {
  case 7: // the preamble begins
    add(Stat::FlowInstrs, Operations);
    if (!Stats.Main[Stat::EarlyPreamble].Instructions)
      Stats.Main[Stat::EarlyPreamble].Instructions = 1;
    if (Status)
      Status->InPreamble = true;
    return;
  case 8: // and ends
    if (Status)
      Status->InPreamble = false;
    return add(Stat::FlowInstrs, Operations);
  case 1:
    Counter = Stat::SaveCallstack;
    break;
  case 2:
    Counter = Stat::StoreCallst;
    break;
  case 11:
    Counter = Stat::NonPreemptSt;
    break;
  case 12:
    Counter = Stat::NonPreemptEnd;
    break;
  }
  if (isInKnownMainBody())
    add(Counter, Operations);
}

void WordProfile::profileMove() {
  using F = CInstrIsaMOV;
  enum { HalfFloat = 0, Float = 1 };
  constexpr unsigned AddressRegister = 0xF4;
  const unsigned From = get(F::SrcType), To = get(F::DstType),
                 Opcode = get(F::OpCode);
  count(Stat::MOVClass);
  if ((From == HalfFloat && To == Float) || (From == Float && To == HalfFloat))
    count(Stat::FPConverts);
  const bool IsFull = (From | To) & 1;
  count(IsFull ? Stat::MOVs : Stat::HalfMOVs);
  if (Opcode == 3)
    count(Stat::MOVMsk);
  if (Status && Opcode != 2 && !get(F::DstRel) &&
      get(F::Dst) == AddressRegister)
    Status->Locked = Stats.Main[Stat::AllInstructions];
}

//===----------------------------------------------------------------------===//
// Arithmetic
//===----------------------------------------------------------------------===//

/// The row of a two-source opcode that has one.
static Optional<Stat> getALU2Row(unsigned Opcode) {
  switch (Opcode) {
  case 1:
  case 22:
  case 23:
    return Stat::MIN;
  case 2:
  case 24:
  case 25:
    return Stat::MAX;
  case 5:
  case 7:
  case 20:
  case 21:
  case 33:
  case 34:
    return Stat::CMP;
  case 9:
    return Stat::FLOOR;
  case 10:
    return Stat::CEIL;
  case 11:
  case 12:
    return Stat::RND;
  default:
    return None;
  }
}

/// Instructions that don't repeat use the bits of the sources' repetition for
/// idle cycles behind them.
void WordProfile::countPostNOPs(BitField High) {
  const unsigned Cycles =
      get(CInstrIsaALU2::SrcRpt[0]) + 2 * unsigned(get(High));
  if (Operations != 1 || !Cycles)
    return;
  for (Stat S : {Stat::PostNOPs, Stat::TotalNOPs}) {
    add(S);
    addOperations(S, Cycles);
  }
  addOperations(Stat::AllInstructions, Cycles);
}

void WordProfile::profileALUTwoSource() {
  using F = CInstrIsaALU2;
  constexpr unsigned Interpolation = 57, Flat = 4;
  count(get(F::Full) ? Stat::ALUs : Stat::HalfALUs);
  const unsigned Opcode = get(F::OpCode);
  if (Optional<Stat> Row = getALU2Row(Opcode))
    count(*Row);
  if (Opcode == Interpolation) {
    count(get(F::Cond) == Flat ? Stat::FlatShading : Stat::BaryInputs);
    if (get(F::EndInput))
      Stats.Main[Stat::EIPosition].Instructions = getPosition();
  }
  countPostNOPs(F::SrcRpt[1]);
}

bool WordProfile::isHalfALU3() const {
  using F = CInstrIsaALU3;
  const unsigned Opcode = get(F::OpCode);
  if (get(F::OpCodeHigh))
    return Opcode == 1 && Stats.Architecture >= Mk6 ? get(F::DstConvert)
                                                    : !get(F::Sat);
  if (Opcode == 0 || Opcode == 2)
    return !get(F::DstConvert);
  constexpr unsigned UnsignedMad24 = 4;
  return Opcode % 2 == 0 && Opcode != UnsignedMad24;
}

/// Whether the sources come out of the register file one after the other.
bool WordProfile::hasBankConflict(bool IsHalf) const {
  using F = CInstrIsaALU3;
  constexpr BitField Register{0, 8}, Component{0, 2};
  unsigned Sources[3];
  for (unsigned I = 0; I < 3; ++I) {
    const uint64_t Source = get(F::Src[I]);
    if (I != 1 && Source & SourceValue::Relative)
      return false;
    Sources[I] = Register.get(Source);
  }
  if (get(F::Src0Const) || get(F::Src2Const) || Sources[0] == Sources[1] ||
      Sources[1] == Sources[2] || Sources[0] == Sources[2])
    return false;
  const auto Agree = [&](unsigned Mask) {
    return !(((Sources[0] ^ Sources[1]) | (Sources[0] ^ Sources[2])) & Mask);
  };
  constexpr unsigned WideWave = 128;
  if (!IsHalf || Stats.Main[Stat::WaveSizes].Instructions == WideWave)
    return Agree(1);
  return Agree(Component.max());
}

void WordProfile::profileALUThreeSource() {
  using F = CInstrIsaALU3;
  const bool IsHalf = isHalfALU3();
  count(IsHalf ? Stat::HalfALUs : Stat::ALUs);
  countPostNOPs(F::SrcRpt[1]);
  const unsigned Opcode = get(F::OpCode);
  if (!get(F::OpCodeHigh) && Opcode >= 8 && Opcode <= 13)
    count(Stat::SEL);
  if (!hasBankConflict(IsHalf))
    return;
  const bool AllAdvance =
      get(F::SrcRpt[0]) && get(F::SrcRpt[1]) && get(F::SrcRpt[2]);
  add(Stat::ALU3BankConflict);
  addOperations(Stat::ALU3BankConflict, AllAdvance ? Operations : 1);
}

//===----------------------------------------------------------------------===//
// Textures
//===----------------------------------------------------------------------===//

namespace {
/// What a texture opcode counts.
struct TextureRows {
  Stat First, Second = Stat::Count;
};
} // namespace

static constexpr TextureRows TextureOpcodes[] = {
    {Stat::T_isam},
    {Stat::T_isam, Stat::T_lod},
    {Stat::T_isam, Stat::T_msaa},
    {Stat::T_fsam},
    {Stat::T_fsam, Stat::T_bias},
    {Stat::T_fsam, Stat::T_lod},
    {Stat::T_fsam, Stat::T_gquad},
    {Stat::T_getlod},
    {Stat::T_conv},
    {Stat::T_msaa, Stat::T_msconv},
    {Stat::T_getsize},
    {Stat::T_getbuf},
    {Stat::T_getpos},
    {Stat::T_getinfo},
    {Stat::T_dsx},
    {Stat::T_dsy},
    {Stat::T_gather, Stat::T_gatherR},
    {Stat::T_gather, Stat::T_gatherG},
    {Stat::T_gather, Stat::T_gatherB},
    {Stat::T_gather, Stat::T_gatherA},
    {Stat::T_fsam, Stat::T_gpixel},
    {Stat::T_fsam, Stat::T_gpixel},
    {Stat::T_fsam, Stat::T_gpixel},
    {Stat::T_fsam, Stat::T_gpixel},
    {Stat::T_dsxpp},
    {Stat::T_dsypp},
    {Stat::T_rpos},
    {Stat::T_rinfo},
    {Stat::T_tcinv},
    {Stat::T_rbi},
    {Stat::T_img},
    {Stat::T_tpshfl},
};

static Stat next(Stat First, unsigned N) { return Stat(unsigned(First) + N); }

void WordProfile::profileTexInstruction() {
  using F = CInstrIsaTEX;
  enum { Convolution = 8, RegisterBase = 29, Image = 30 };
  const unsigned Opcode = get(F::OpCode), Mode = get(F::Src2Mode);
  TextureRows Rows = TextureOpcodes[Opcode];
  if (Stats.Architecture == Mk5 && Opcode == Convolution)
    Rows = {Stat::T_fsam, Stat::T_sampck};
  if (Stats.Architecture == Mk5 && Opcode == RegisterBase)
    Rows = {Stat::T_img_bdl};
  add(Rows.First);
  if (Rows.Second != Stat::Count)
    add(Rows.Second);
  if (Opcode == Image)
    add(next(Stat::T_hof, get(F::Mode)));

  const bool HasMode = get(F::Src2En), IsDynamic = HasMode && Mode >> 1 != 3;
  if (HasMode && Opcode <= 6)
    add(next(Stat::T_s2mode0, Mode));
  add(IsDynamic ? Stat::T_dyn : Stat::T_imm);
  countSampleModifiers(Opcode, IsDynamic);
  if (HasMode) {
    static constexpr Stat Bindless[] = {
        Stat::Count, Stat::L_bindlessu, Stat::L_bindlessd, Stat::L_bindlessd,
        Stat::Count, Stat::L_bindlessu, Stat::L_bindlessi, Stat::L_bindlessi};
    if (Bindless[Mode] != Stat::Count) {
      add(Bindless[Mode]);
      addOperations(Bindless[Mode], 1);
    }
    add(Mode & 3 ? Stat::T_offset : Stat::T_idx);
  }
  if (isInKnownMainBody() && isLocked()) {
    constexpr unsigned Latency = 100;
    add(Stat::LockRegion, Latency);
    addOperations(Stat::LockRegion, Latency);
  }
}

void WordProfile::countSampleModifiers(unsigned Opcode, bool IsDynamic) {
  using F = CInstrIsaTEX;
  enum { Convolution = 8, MultisampleConvolution = 9, GatherA = 19 };
  const bool IsConvolution =
      Opcode == Convolution || Opcode == MultisampleConvolution;
  const bool IsGather = Opcode >= 16 && Opcode <= GatherA;
  if (Opcode > 6 && !IsConvolution && !(Opcode >= 16 && Opcode <= 23))
    return;
  constexpr unsigned Alpha = 8;
  if (Opcode == GatherA || (!IsGather && get(F::WrMask) & Alpha))
    add(IsDynamic ? Stat::T_dyn_a : Stat::T_imm_a);
  if (!IsConvolution) {
    add(Stat::T_array, get(F::Flag49));
    add(Stat::T_3d, get(F::Flag48));
  }
  if (Opcode == Convolution)
    add(Stat::T_conv_pp, get(F::ProjEn));
  add(Stat::T_immoff, get(F::OffsetEn));
  add(Stat::T_idx, !get(F::Src2En));
  add(Stat::T_shadow, get(F::Flag50));
  add(Stat::T_lclamp, get(F::Flag18));
}

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

namespace {
/// A kind of memory instruction.
struct MemoryRows {
  Stat Instruction = Stat::Count;
  Stat Bytes = Stat::Count;
  enum { Neither, Load, Store } Direction = Neither;
  /// Where the number of elements stands.
  enum { Length, ShortLength, Constants, One } Amount = ShortLength;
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
      return {Stat::L_ldga, Stat::B_ldgasize, M::Load, M::Length, true};
    return {Stat::L_ldg, Stat::B_ldgsize, M::Load, M::Length};
  case 1:
    return {Stat::L_ldl, Stat::B_ldlsize, M::Load, M::Length};
  case 2:
    return {Stat::L_ldp, Stat::B_ldpsize, M::Load, M::Length};
  case 3:
    if (Flag52)
      return {Stat::L_stga, Stat::B_stgasize, M::Store, M::Length, true};
    return {Stat::L_stg, Stat::B_stgsize, M::Store, M::Length};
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

//===----------------------------------------------------------------------===//
// Synchronisation
//===----------------------------------------------------------------------===//

void WordProfile::profileSyncInstruction() {
  using F = CInstrIsaSYNC;
  static constexpr Stat Rows[] = {
      Stat::Barriers,       Stat::Fences,     Stat::Sleeps,
      Stat::InstInvalidate, Stat::DataCleans, Stat::DataInvalidate,
      Stat::DataFlushes,    Stat::Wavesync,   Stat::Alias,
      Stat::Avgs,           Stat::Uvgs};
  enum { DataInvalidate = 5, Wavesync = 7, WavePairs = 11, LongSync = 14 };
  constexpr BitField Joins{19};
  const unsigned Opcode = get(F::OpCode), Attribute = get(F::SyncAttr);
  if (Opcode == DataInvalidate && Stats.Architecture == Mk5 && Attribute == 2)
    return add(Stat::Ccinv);
  if (Opcode < array_lengthof(Rows))
    add(Rows[Opcode]);
  if (Opcode == Wavesync && Stats.Architecture == Mk5)
    add(Attribute ? Stat::Unlock : Stat::Lock);
  if (Opcode == WavePairs && Stats.Architecture == Mk6) {
    add(Stat::DWP);
    add(get(Joins) ? Stat::Rejoin : Stat::Split);
  }
  if (Opcode != LongSync || !(Attribute & 1))
    return;
  add(Stat::LongSyncFlags);
  if (!isInKnownMainBody())
    return;
  if (int32_t(Stats.Main[Stat::EIPosition].Instructions) == -1)
    add(Stat::SYBeforeEiPos);
  if (isLocked())
    add(Stat::SYInLockRegion);
}

//===----------------------------------------------------------------------===//
// Programs
//===----------------------------------------------------------------------===//

void KGPUInstrProfiler::profileShaderInstructions(uint64_t Word,
                                                  StaticOBJStats &Stats,
                                                  KGPUProfilerStatus *Status) {
  WordProfile(Word, Stats, Status).run();
}

static void addProgramFigures(const KGPUShaderMetaData &M,
                              StaticOBJStats &Stats) {
  const auto Figure = [&](Stat S) -> uint32_t & {
    return Stats.Main[S].Instructions;
  };
  const bool SinglePool = M.Flags & KGPUShaderMetaData::SinglePool;
  const uint32_t HalfPairs = (M.HalfRegs + 1) / 2;
  const uint32_t Unified = SinglePool
                               ? std::max<uint32_t>(M.FullRegs, HalfPairs)
                               : M.FullRegs + HalfPairs;
  const uint32_t WaveSize = M.WaveInfo & 0xFFFF, WaveMode = M.WaveInfo >> 16;
  const uint32_t Fibers = M.NumWaves * WaveMode * WaveSize;
  Figure(Stat::FullRegisters) += M.FullRegs;
  Figure(Stat::HalfRegisters) += M.HalfRegs;
  Figure(Stat::UGPRRegisters) += M.UGPRs;
  Figure(Stat::SGPRRegisters) += M.Reserved13;
  Figure(Stat::SingleGPRPool) += SinglePool;
  Figure(Stat::UnifiedRegs) += Unified;
  Figure(Stat::ScratchSpace) += M.StackSize;
  Figure(Stat::TotalFootprint) += M.StackSize + 16 * Unified;
  Figure(Stat::MaxNumOfWaves) += M.NumWaves;
  Figure(Stat::PerUSPTP) += M.WaveGroups;
  if (M.Flags & KGPUShaderMetaData::Preamble)
    Figure(Stat::EarlyPreamble) = 2;
  Figure(Stat::WaveSizes) = WaveSize;
  Figure(Stat::WaveSizeMode) = WaveMode;
  Figure(Stat::FiberCount) = Fibers;
  const uint64_t MaxFibers = uint64_t(M.MaxWaves) * WaveSize;
  if (M.MaxWaves)
    Figure(Stat::ShaderProcessorUtilizationPercentage) =
        uint64_t(M.NumWaves) * 100 / M.MaxWaves;
  // Below a half, below three quarters, or more of what fits.
  Figure(Stat::FiberCountPub) = 2 * uint64_t(Fibers) < MaxFibers       ? 1
                                : 4 * uint64_t(Fibers) < 3 * MaxFibers ? 2
                                                                       : 3;
}

StaticOBJStats clang::profile_shader_instructions(ArrayRef<uint8_t> Object) {
  StaticOBJStats Stats;
  const auto *Header = recordAt<KGPUObjHeader>(Object, 0);
  if (!Header || !Object.front())
    return Stats;
  Stats.Architecture = Header->Architecture;
  if (Optional<ObjectSection> Figures = findSection(Object, SECT_METADATA))
    if (const auto *M = recordAt<KGPUShaderMetaData>(Figures->Bytes, 0))
      addProgramFigures(*M, Stats);
  if (Optional<ObjectSection> Code = findSection(Object, SECT_HW_CODE)) {
    KGPUProfilerStatus Status;
    for (uint64_t At = 0; At + sizeof(uint64_t) <= Code->Bytes.size();
         At += sizeof(uint64_t))
      KGPUInstrProfiler::profileShaderInstructions(
          support::endian::read64le(&Code->Bytes[At]), Stats, &Status);
  }
  return Stats;
}
