//===- TextureProfile.cpp - Count texture instructions --------------------===//

#include "Formats/HardwareOpcodes.h"
#include "Reports/WordProfile.h"

using namespace llvm;
using namespace MultiRun;

namespace {
/// The statistics of a texture opcode.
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
  const unsigned Opcode = get(F::OpCode), Mode = get(F::Src2Mode);
  TextureRows Rows = TextureOpcodes[Opcode];
  if (Stats.Architecture == Mk5 && Opcode == TEX_CONV)
    Rows = {Stat::T_fsam, Stat::T_sampck};
  if (Stats.Architecture == Mk5 && Opcode == TEX_RBI)
    Rows = {Stat::T_img_bdl};
  add(Rows.First);
  if (Rows.Second != Stat::Count)
    add(Rows.Second);
  if (Opcode == TEX_IMG)
    add(next(Stat::T_hof, get(F::Mode)));

  const bool HasMode = get(F::Src2En), IsDynamic = HasMode && Mode >> 1 != 3;
  if (HasMode && Opcode <= TEX_SAMGQ)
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
  const bool IsConvolution = Opcode == TEX_CONV || Opcode == TEX_CONVMS;
  const bool IsGather = Opcode >= TEX_GATHER4R && Opcode <= TEX_GATHER4A;
  if (Opcode > TEX_SAMGQ && !IsConvolution &&
      !(Opcode >= TEX_GATHER4R && Opcode < TEX_DSXPP))
    return;
  constexpr unsigned Alpha = 8;
  if (Opcode == TEX_GATHER4A || (!IsGather && get(F::WrMask) & Alpha))
    add(IsDynamic ? Stat::T_dyn_a : Stat::T_imm_a);
  if (!IsConvolution) {
    add(Stat::T_array, get(F::Flag49));
    add(Stat::T_3d, get(F::Flag48));
  }
  if (Opcode == TEX_CONV)
    add(Stat::T_conv_pp, get(F::ProjEn));
  add(Stat::T_immoff, get(F::OffsetEn));
  add(Stat::T_idx, !get(F::Src2En));
  add(Stat::T_shadow, get(F::Flag50));
  add(Stat::T_lclamp, get(F::Flag18));
}
