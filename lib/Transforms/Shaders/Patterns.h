//===- Patterns.h - Rewrites for PatternMatch.cpp ---------------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_SHADERS_PATTERNS_H
#define KCLC_TRANSFORMS_SHADERS_PATTERNS_H

namespace llvm {
class Function;

namespace KGPU {

/// Merges two wave matches whose masks are ANDed.
bool mergeMatches(Function &F);

/// Replaces kills with one kill for each operand of the condition.
bool splitKills(Function &F);

/// Unmarks texture reads as screen-space if they aren't at the pixel's
/// position.
bool checkScreenCoordinates(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_PATTERNS_H
