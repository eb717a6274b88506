//===- ArgumentWidths.h - Vectors that a call may be given ------*- C++ -*-===//
//
// Functions such as clamp have a hundred overloads, and Clang compares every
// one with each call. Most are for vectors of a size that the arguments cannot
// have, as their words already tell.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FRONTEND_LANGUAGE_ARGUMENTWIDTHS_H
#define KCLC_FRONTEND_LANGUAGE_ARGUMENTWIDTHS_H

#include "clang/Basic/SourceLocation.h"

namespace clang {

class Sema;

/// Numbers of elements; scalars have one.
class VectorWidths {
  uint64_t Bits = 0;

public:
  static constexpr unsigned Most = 64;

  static VectorWidths all() {
    VectorWidths Result;
    Result.Bits = ~uint64_t(0);
    return Result;
  }
  void add(unsigned Width) { Bits |= uint64_t(1) << (Width - 1); }
  bool has(unsigned Width) const { return Bits >> (Width - 1) & 1; }
};

/// All that the arguments of the call at \p Name may have. They are not parsed
/// yet; where their words leave it open, these are all there are.
VectorWidths findArgumentWidths(Sema &S, SourceLocation Name);

} // namespace clang

#endif // KCLC_FRONTEND_LANGUAGE_ARGUMENTWIDTHS_H
