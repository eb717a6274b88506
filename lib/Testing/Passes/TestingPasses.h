//===- TestingPasses.h - Passes that only kclc-opt has ----------*- C++ -*-===//
//
// No pipeline runs these passes, and the library doesn't contain them. They are
// only profitable for some programs, or do for the IR of other front ends what
// this one does by itself. Run them by name: `kclc-opt -run=NAME`.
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
