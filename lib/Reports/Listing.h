//===- Listing.h - Disassemble a program with source lines ------*- C++ -*-===//

#ifndef KCLC_REPORTS_LISTING_H
#define KCLC_REPORTS_LISTING_H

#include "kclc/program.h"
#include <string>

/// Returns the disassembly of \p Object, one line per instruction, for the
/// generation of chip \p Target. Source lines precede their instructions if the
/// object has a section with their positions.
std::string dumpOBJToASM(const clcifOBJBufType &Object, uint32_t Target);

#endif // KCLC_REPORTS_LISTING_H
