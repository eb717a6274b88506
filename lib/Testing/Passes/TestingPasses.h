//===- TestingPasses.h - Passes that no pipeline runs ------------------*- C++
//-*-===//
//
// They help some programs and harm others, or do for other producers of IR what
// the front end does here. Whoever knows that one fits runs it by its name,
// with `kclc-opt -run=`.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TESTING_PASSES_TESTINGPASSES_H
#define KCLC_TESTING_PASSES_TESTINGPASSES_H

namespace llvm {
class PassRegistry;

#define KGPU_PASS(CLASS) void initialize##CLASS##Pass(PassRegistry &);
#include "Testing/Passes/TestingPasses.def"

namespace KGPU {
inline void initializeTestingPasses(PassRegistry &Registry) {
#define KGPU_PASS(CLASS) initialize##CLASS##Pass(Registry);
#include "Testing/Passes/TestingPasses.def"
}
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TESTING_PASSES_TESTINGPASSES_H
