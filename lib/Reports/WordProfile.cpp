//===- WordProfile.cpp - Count one instruction ----------------------------===//

#include "Reports/WordProfile.h"
#include "Formats/HardwareOpcodes.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace MultiRun;

/// Returns the number of operations that the hardware executes for the
/// instruction.
unsigned WordProfile::getNumOperations() const {
  const bool HasPlainBranches = Stats.Architecture >= Mk6;
  switch (Class) {
  case KIC_FLOW:
    using Flow = CInstrIsaFLOW;
    return HasPlainBranches && Flow::getOpCode(Word) == FLOW_BR
               ? 1
               : get(Flow::NopCount) + 1;
  case KIC_ALU3:
    using ALU3 = CInstrIsaALU3;
    return HasPlainBranches && get(ALU3::OpCodeHigh) && get(ALU3::OpCode) == 1
               ? 1
               : get(ALU3::Repeat) + 1;
  case KIC_MOV:
  case KIC_ALU2:
  case KIC_EFU:
    return get(CInstrIsa::Repeat) + 1;
  case KIC_TEX:
    return countPopulation(get(CInstrIsaTEX::WrMask));
  default:
    return 1;
  }
}

void WordProfile::run() {
  add(Stat::AllInstructions);
  switch (Class) {
  case KIC_FLOW:
    profileFlow();
    break;
  case KIC_MOV:
    profileMove();
    break;
  case KIC_ALU2:
    profileALUTwoSource();
    break;
  case KIC_ALU3:
    profileALUThreeSource();
    break;
  case KIC_EFU: {
    const unsigned Opcode = get(CInstrIsaEFU::OpCode);
    count(Opcode >= EFU_RSQH && Opcode <= EFU_EXP2H ? Stat::HalfEFUs
                                                    : Stat::EFUs);
    break;
  }
  case KIC_TEX:
    profileTexInstruction();
    count(Stat::TextureInstrs);
    break;
  case KIC_LDST:
    profileLDSTInstruction();
    break;
  case KIC_SYNC:
    profileSyncInstruction();
    add(Stat::SyncInstrs);
    break;
  case KIC_INTERNAL:
  case KIC_VECTOR:
    break; // Not used in instruction words.
  }
  countSyncFlags();
  updateLock();
  if (Class <= KIC_EFU)
    add(Stat::ShortSyncFlags, get(CInstrIsa::SyncShort));
  addOperations(Stat::AllInstructions, Operations);
}

void WordProfile::countSyncFlags() {
  const bool Waits = get(CInstrIsa::Sync);
  add(Stat::LongSyncFlags, Waits);
  if (!Waits || !isInKnownMainBody())
    return;
  const bool EndsPreamble =
      Class == KIC_FLOW && CInstrIsaFLOW::getOpCode(Word) == FLOW_SHPE;
  if (int32_t(Stats.Main[Stat::EIPosition].Instructions) == -1 && !EndsPreamble)
    add(Stat::SYBeforeEiPos);
  if (isLocked())
    add(Stat::SYInLockRegion);
}

/// Ends a locked region if the instruction releases the lock.
void WordProfile::updateLock() {
  if (!isLocked() || Class > KIC_EFU || !get(CInstrIsa::Unlock))
    return;
  if (isInKnownMainBody()) {
    const auto &All = Stats.Main[Stat::AllInstructions];
    add(Stat::LockRegion, All.Instructions - Status->Locked.Instructions);
    addOperations(Stat::LockRegion, All.Operations - Status->Locked.Operations);
  }
  Status->Locked = {};
}

//===----------------------------------------------------------------------===//
// Control flow and moves
//===----------------------------------------------------------------------===//

void WordProfile::profileFlow() {
  using F = CInstrIsaFLOW;
  const unsigned Opcode = F::getOpCode(Word);
  static constexpr FLOW_OPCODE Boundaries[] = {
      FLOW_STKS, FLOW_STKR,           FLOW_SHPS,
      FLOW_SHPE, FLOW_PREEMPTION_OFF, FLOW_PREEMPTION_ON};
  if (is_contained(Boundaries, Opcode))
    return profileBoundary(Opcode);
  if (Opcode == FLOW_NOP || Opcode == FLOW_BKT) {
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
  case FLOW_BR: {
    static constexpr Stat Kinds[] = {Stat::BRAOInstrs, Stat::BRAAInstrs,
                                     Stat::BRACInstrs};
    const unsigned Kind = get(F::BrType);
    if (Kind >= 1 && Kind <= 3)
      add(Kinds[Kind - 1], Operations);
    LLVM_FALLTHROUGH;
  }
  case FLOW_JUMP:
    if (isInKnownMainBody() && int32_t(get(F::Target)) < 0)
      add(Stat::LoopBackedges);
    return;
  case FLOW_KILL:
  case FLOW_GETONE:
    Stats.Main[Stat::T_befkill].Instructions =
        isInKnownMainBody() ? Stats.Main[Stat::TextureInstrs].Instructions : 0;
    return;
  case FLOW_END:
  case FLOW_DBG:
    if (int32_t(Stats.Main[Stat::EIPosition].Instructions) == -1)
      Stats.Main[Stat::SYBeforeEiPos].Instructions = 0;
    return;
  case FLOW_PREDT:
    return add(Stat::PREDTInstrs, Operations);
  case FLOW_PREDF:
    return add(Stat::PREDFInstrs, Operations);
  case FLOW_PREDE:
    return add(Stat::PREDEInstrs, Operations);
  }
}

/// Counts instructions at the start or end of a region.
void WordProfile::profileBoundary(unsigned Opcode) {
  Stat Counter = Stat::FlowInstrs;
  switch (Opcode) {
  case FLOW_SHPS:
    add(Stat::FlowInstrs, Operations);
    if (!Stats.Main[Stat::EarlyPreamble].Instructions)
      Stats.Main[Stat::EarlyPreamble].Instructions = 1;
    if (Status)
      Status->InPreamble = true;
    return;
  case FLOW_SHPE:
    if (Status)
      Status->InPreamble = false;
    return add(Stat::FlowInstrs, Operations);
  case FLOW_STKS:
    Counter = Stat::SaveCallstack;
    break;
  case FLOW_STKR:
    Counter = Stat::StoreCallst;
    break;
  case FLOW_PREEMPTION_OFF:
    Counter = Stat::NonPreemptSt;
    break;
  case FLOW_PREEMPTION_ON:
    Counter = Stat::NonPreemptEnd;
    break;
  }
  if (isInKnownMainBody())
    add(Counter, Operations);
}

void WordProfile::profileMove() {
  using F = CInstrIsaMOV;
  enum { HalfFloat = 0, Float = 1 };
  const unsigned From = get(F::SrcType), To = get(F::DstType),
                 Opcode = get(F::OpCode);
  count(Stat::MOVClass);
  if ((From == HalfFloat && To == Float) || (From == Float && To == HalfFloat))
    count(Stat::FPConverts);
  const bool IsFull = (From | To) & 1;
  count(IsFull ? Stat::MOVs : Stat::HalfMOVs);
  if (Opcode == MOV_MOVMSK)
    count(Stat::MOVMsk);
  if (Status && Opcode != MOV_SWZ && !get(F::DstRel) &&
      get(F::Dst) == RegisterNumber::A0)
    Status->Locked = Stats.Main[Stat::AllInstructions];
}

//===----------------------------------------------------------------------===//
// Arithmetic
//===----------------------------------------------------------------------===//

/// Returns the row of a two-source opcode, if it has one.
static Optional<Stat> getALU2Row(unsigned Opcode) {
  switch (Opcode) {
  case ALU2_FMIN:
  case ALU2_UMIN:
  case ALU2_IMIN:
    return Stat::MIN;
  case ALU2_FMAX:
  case ALU2_UMAX:
  case ALU2_IMAX:
    return Stat::MAX;
  case ALU2_FCMP:
  case ALU2_FCMPV:
  case ALU2_UCMP:
  case ALU2_ICMP:
  case ALU2_UCMPV:
  case ALU2_ICMPV:
    return Stat::CMP;
  case ALU2_FFLOOR:
    return Stat::FLOOR;
  case ALU2_FCEIL:
    return Stat::CEIL;
  case ALU2_FRNDNE:
  case ALU2_FRNDAZ:
    return Stat::RND;
  default:
    return None;
  }
}

/// Counts the idle cycles after an instruction. They are encoded in the repeat
/// bits of the sources, which are unused unless the instruction is repeated.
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
  constexpr unsigned Flat = 4;
  count(get(F::Full) ? Stat::ALUs : Stat::HalfALUs);
  const unsigned Opcode = get(F::OpCode);
  if (Optional<Stat> Row = getALU2Row(Opcode))
    count(*Row);
  if (Opcode == ALU2_BARY) {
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
  if (Opcode == ALU3_UMAD16 || Opcode == ALU3_IMAD16)
    return !get(F::DstConvert);
  return Opcode % 2 == 0 && Opcode != ALU3_UMAD24;
}

/// Whether the sources are in the same register bank, so that they are read one
/// after the other.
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
  if (!get(F::OpCodeHigh) && Opcode >= ALU3_HBSELECT && Opcode <= ALU3_FSELECT)
    count(Stat::SEL);
  if (!hasBankConflict(IsHalf))
    return;
  const bool AllAdvance =
      get(F::SrcRpt[0]) && get(F::SrcRpt[1]) && get(F::SrcRpt[2]);
  add(Stat::ALU3BankConflict);
  addOperations(Stat::ALU3BankConflict, AllAdvance ? Operations : 1);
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
