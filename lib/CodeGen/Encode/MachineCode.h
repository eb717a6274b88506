//===- MachineCode.h - Instruction words and their references ---*- C++ -*-===//
//
// Collects the encoded instruction words of a module. Branches and calls may
// refer to blocks and functions whose address isn't known yet. Their offsets
// are written after all instructions have been encoded, so that they match the
// actual code.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_MACHINECODE_H
#define KCLC_CODEGEN_ENCODE_MACHINECODE_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/Optional.h"
#include <vector>

namespace llvm {
class Function;
class MachineBasicBlock;

/// The instruction words of a module.
class KGPUMachineCode {
public:
  /// The index of the next word.
  unsigned getPC() const { return Words.size(); }
  void add(uint64_t Word) { Words.push_back(Word); }
  void startBlock(const MachineBasicBlock &MBB) { Blocks[&MBB] = getPC(); }
  /// Execution of \p F starts with \p Entry, which need not be its first block.
  void setEntry(const Function &F, const MachineBasicBlock &Entry) {
    Entries[&F] = &Entry;
  }
  /// The next word is a branch to the block, or a call of the function.
  void refer(const MachineBasicBlock &MBB) {
    References.push_back({getPC(), &MBB, nullptr});
  }
  void refer(const Function &Callee) {
    References.push_back({getPC(), nullptr, &Callee});
  }
  /// The next word is yield \p Number: a wave resumes after it.
  void startYield(unsigned Number) { Yields[Number] = getPC() + 1; }
  void referToYield(unsigned Number) {
    References.push_back({getPC(), nullptr, nullptr, Number});
  }

  /// Writes the offsets of all branches and calls.
  void resolveReferences();

  /// Returns none if \p F has no code.
  Optional<unsigned> getEntryPC(const Function &F) const;
  const std::vector<uint64_t> &getWords() const { return Words; }

private:
  /// A word that refers to a block, a function or a yield.
  struct Reference {
    unsigned PC;
    const MachineBasicBlock *Block;
    const Function *Callee;
    unsigned Yield = 0;
  };
  Optional<unsigned> getTarget(const Reference &R) const;

  std::vector<uint64_t> Words;
  std::vector<Reference> References;
  DenseMap<const MachineBasicBlock *, unsigned> Blocks;
  DenseMap<const Function *, const MachineBasicBlock *> Entries;
  DenseMap<unsigned, unsigned> Yields;
};

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_MACHINECODE_H
