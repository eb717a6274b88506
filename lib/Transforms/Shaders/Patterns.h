//===- Patterns.h - Rewrites of several calls at once -----------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_SHADERS_PATTERNS_H
#define KCLC_TRANSFORMS_SHADERS_PATTERNS_H

namespace llvm {
class Function;

namespace KGPU {

/// Lets one search find the lanes that have the same value twice, where the
/// program does so one after the other and takes those that both find.
bool mergeMatches(Function &F);

/// Discards pixels once for each reason in place of all reasons together, which
/// would have to be joined first.
bool splitKills(Function &F);

/// Takes the mark for screen coordinates from samples that read elsewhere.
bool checkScreenCoordinates(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_PATTERNS_H
