//===- InstrKind.cpp - Properties of opcodes ------------------------------===//

#include "CodeGen/Target/Instr/InstrKind.h"
#include "llvm/ADT/Sequence.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

struct OpcodeSet {
  // One bit for each opcode, rounded up to whole words: opcode 70 is bit 6 of word 1.
  uint64_t Words[(NumOpcodes + 63) / 64] = {};

  constexpr OpcodeSet(std::initializer_list<unsigned> Members) {
    for (unsigned Opcode : Members)
      Words[Opcode / 64] |= uint64_t(1) << Opcode % 64;
  }
};

struct OpcodeRelatives {
  // Opcodes without a pair keep 0. Relatives must fit in 16 bits.
  uint16_t Relative[NumOpcodes] = {};

  constexpr OpcodeRelatives(
      std::initializer_list<std::pair<unsigned, unsigned>> Pairs) {
    for (auto [From, To] : Pairs)
      Relative[From] = To;
  }
};

} // namespace

// Built at compile time. Values of Family index this array, so both lists must have the same
// order.
static constexpr OpcodeSet Sets[] = {
#define KGPU_SETS
#include "KGPUFamilies.inc"
};

static constexpr OpcodeRelatives Maps[] = {
#define KGPU_MAPS
#include "KGPUFamilies.inc"
};

bool KGPU::isInFamily(unsigned Opcode, Family F) {
  return Sets[unsigned(F)].Words[Opcode / 64] >> Opcode % 64 & 1;
}

unsigned KGPU::mapOpcode(unsigned Opcode, OpcodeMap Map) {
  // Neither lookup checks its range: Opcode must be below NumOpcodes.
  return Maps[unsigned(Map)].Relative[Opcode];
}
