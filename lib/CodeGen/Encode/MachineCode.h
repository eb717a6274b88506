//===- MachineCode.h - The instruction words of a module ------------------===//
//
// Words are written in order; targets of branches and calls are filled in when
// everything has its place. So a position can never differ from what the
// encoder really wrote.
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

class KGPUMachineCode {
public:
  /// The position of the next word.
  unsigned getPC() const { return Words.size(); }
  void add(uint64_t Word) { Words.push_back(Word); }
  void startBlock(const MachineBasicBlock &MBB) { Blocks[&MBB] = getPC(); }
  /// Execution of \p F starts with \p Entry, which need not be its first block.
  void setEntry(const Function &F, const MachineBasicBlock &Entry) {
    Entries[&F] = &Entry;
  }
  /// The next word refers to the block or function.
  void refer(const MachineBasicBlock &MBB) {
    References.push_back({getPC(), &MBB, nullptr});
  }
  void refer(const Function &Callee) {
    References.push_back({getPC(), nullptr, &Callee});
  }
  /// The next word lets others run; who returns from yield \p Number goes on
  /// behind it.
  void startYield(unsigned Number) { Yields[Number] = getPC() + 1; }
  void referToYield(unsigned Number) {
    References.push_back({getPC(), nullptr, nullptr, Number});
  }

  /// Writes the distances into all words that refer to something.
  void resolveReferences();

  /// None for a function without code.
  Optional<unsigned> getEntryPC(const Function &F) const;
  const std::vector<uint64_t> &getWords() const { return Words; }

private:
  /// A word that refers to another place in the code.
  struct Reference {
    unsigned PC;
    const MachineBasicBlock *Block; ///< or
    const Function *Callee;         ///< or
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
