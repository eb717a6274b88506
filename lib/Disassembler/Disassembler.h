//===- Disassembler.h - Instruction words as assembly text ------*- C++ -*-===//
//
// tables/assembly.txt holds the text of every operation.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DISASSEMBLER_DISASSEMBLER_H
#define KCLC_DISASSEMBLER_DISASSEMBLER_H

#include <cstdint>
#include <string>

namespace llvm {
class raw_ostream;
}

/// Appends the text of one word, for any word. \p Generation is 3, 4 or 5 for
/// Mk4, Mk5 or Mk6; the latest stands for all others. A word that spells no
/// operation of the generation gives "???".
void dump_instrs(uint64_t Word, unsigned Generation, llvm::raw_ostream &OS);

std::string dump_instrs(const uint64_t *Word, unsigned Generation);

#endif // KCLC_DISASSEMBLER_DISASSEMBLER_H
