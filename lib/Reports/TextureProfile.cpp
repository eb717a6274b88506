//===- TextureProfile.cpp - What texture instructions count ---------------===//

#include "Reports/WordProfile.h"

using namespace llvm;
using namespace MultiRun;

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
