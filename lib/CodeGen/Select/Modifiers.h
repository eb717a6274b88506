//===- Modifiers.h - Modifier words that selection writes -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_SELECT_MODIFIERS_H
#define KCLC_CODEGEN_SELECT_MODIFIERS_H

#include "CodeGen/Target/ModifierWord.h"

namespace llvm::Mod {

using Word = KGPUInstrOprndMod;

constexpr uint64_t make(BitField Field, uint64_t Value = 1) {
  return Value << Field.First & Field.mask();
}

/// Writes the first component, without any modifier.
constexpr uint64_t Default = make(Word::WriteMask, 1);
constexpr uint64_t AllComponents = make(Word::WriteMask, 15);

constexpr uint64_t Neg0 = make(Word::SrcMod[0], Word::Negate);
constexpr uint64_t Neg1 = make(Word::SrcMod[1], Word::Negate);
constexpr uint64_t Neg2 = make(Word::SrcMod[2], Word::Negate);
constexpr uint64_t Abs0 = make(Word::SrcMod[0], Word::Absolute);
constexpr uint64_t Abs1 = make(Word::SrcMod[1], Word::Absolute);
constexpr uint64_t swapSources01(uint64_t Mods) {
  return (Mods & ~(Word::SrcMod[0].mask() | Word::SrcMod[1].mask())) |
         make(Word::SrcMod[0], Word::SrcMod[1].get(Mods)) |
         make(Word::SrcMod[1], Word::SrcMod[0].get(Mods));
}

constexpr uint64_t Sat = make(Word::Sat);
constexpr uint64_t Shr = make(Word::Shr);
/// On an atomic operation that the GPU's own cache may carry out.
constexpr uint64_t GPUMemoryLayer = Shr;
/// On a comparison that writes a predicate.
constexpr uint64_t NegatePredicate = Sat;
constexpr uint64_t Sync = make(Word::Sync);
constexpr uint64_t SyncShort = make(Word::SyncShort);
/// On a store of more than one component.
constexpr uint64_t MultiComponent = make(Word::SrcRpt[0]);
constexpr uint64_t Keep = make(Word::Keep);
constexpr uint64_t RoundEven = make(Word::Rounding, 1);
constexpr uint64_t RoundUp = make(Word::Rounding, 2);
constexpr uint64_t RoundDown = make(Word::Rounding, 3);
constexpr uint64_t relativeRange(unsigned Count) {
  return make(Word::RelAddrRange, Count);
}

// Bits that only the passes of the code generator read.

constexpr uint64_t PredicateResult = make(Word::PredicateResult);
/// What follows waits for the instruction.
constexpr uint64_t SyncAfter = make(Word::SyncAfter);
/// On the fence after a data-cache clean.
constexpr uint64_t DataCacheClean = make(Word::DataCacheClean);
/// The result is converted to the other precision as it is written.
constexpr uint64_t DestConvert = uint64_t(1) << 23;
/// The result is part of an address.
constexpr uint64_t AddressArithmetic = uint64_t(1) << 29;
/// How a load from local memory is broadcast: a class from 1 to 3.
constexpr uint64_t broadcastClass(unsigned Class) {
  return uint64_t(Class) << 45;
}

} // namespace llvm::Mod

#endif // KCLC_CODEGEN_SELECT_MODIFIERS_H
