//===- Listing.h - Machine code as text -------------------------*- C++ -*-===//

#ifndef KCLC_REPORTS_LISTING_H
#define KCLC_REPORTS_LISTING_H

#include "kclc/program.h"
#include <string>

/// A line for each instruction of \p Object, in the assembly language of the
/// generation of chip \p Target. Where the object knows it, the source line
/// stands above.
std::string dumpOBJToASM(const clcifOBJBufType &Object, uint32_t Target);

#endif // KCLC_REPORTS_LISTING_H
