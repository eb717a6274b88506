//===- Disassembler.h - Disassemble instruction words -----------*- C++ -*-===//
//
// The text of each operation is in tables/assembly.txt.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_DISASSEMBLER_DISASSEMBLER_H
#define KCLC_DISASSEMBLER_DISASSEMBLER_H

#include <cstdint>
#include <string>

namespace llvm {
class raw_ostream;
}

/// Prints any instruction word; unknown encodings as "???". \p Generation is 3,
/// 4 or 5 for Mk4, Mk5 or Mk6, and any other value means Mk6.
void dump_instrs(uint64_t Word, unsigned Generation, llvm::raw_ostream &OS);

std::string dump_instrs(const uint64_t *Word, unsigned Generation);

#endif // KCLC_DISASSEMBLER_DISASSEMBLER_H
