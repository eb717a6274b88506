//===- SlotRenumbering.cpp - Room between instructions --------------------===//

#include "CodeGen/Schedule/SlotRenumbering.h"
#include "llvm/CodeGen/SlotIndexes.h"

using namespace llvm;

namespace {
ilist<IndexListEntry> &getEntries(SlotIndexes &Slots);

/// The list is private to the analysis, which has no operation for this.
template <auto Entries> struct SlotLists {
  friend ilist<IndexListEntry> &getEntries(SlotIndexes &Slots) {
    return Slots.*Entries;
  }
};
template struct SlotLists<&SlotIndexes::indexList>;
} // namespace

void KGPU::spreadNumbers(SlotIndexes &Slots) {
  unsigned Number = 0;
  for (IndexListEntry &Entry : getEntries(Slots)) {
    Entry.setIndex(Number);
    Number += SlotIndex::InstrDist;
  }
}
