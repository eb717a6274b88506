//===- ByName.h - Passes that no pipeline runs ------------------*- C++ -*-===//
//
// They help some programs and harm others, or do for other producers of IR what
// the front end does here. Whoever knows that one fits runs it by its name,
// with `kclc-opt -run=`.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_BYNAME_BYNAME_H
#define KCLC_TRANSFORMS_BYNAME_BYNAME_H

namespace llvm {
class PassRegistry;

#define KGPU_PASS(CLASS) void initialize##CLASS##Pass(PassRegistry &);
#include "Transforms/ByName/ByName.def"

namespace KGPU {
inline void initializePassesByName(PassRegistry &Registry) {
#define KGPU_PASS(CLASS) initialize##CLASS##Pass(Registry);
#include "Transforms/ByName/ByName.def"
}
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_BYNAME_BYNAME_H
