//===- PassList.h - Adding passes to a manager ------------------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_PIPELINE_PASSLIST_H
#define KCLC_TRANSFORMS_PIPELINE_PASSLIST_H

namespace llvm {
class Pass;
namespace legacy {
class PassManagerBase;
}

/// Adds passes in the order of their writing. The option irpressure-after puts
/// a measurement behind some of them.
class PassList {
public:
  explicit PassList(legacy::PassManagerBase &PM) : PM(PM) {}

  /// Null stands for a pass that this program does not need.
  PassList &operator<<(Pass *P);
  PassList &aliasAnalyses();

private:
  legacy::PassManagerBase &PM;
};

} // namespace llvm

#endif // KCLC_TRANSFORMS_PIPELINE_PASSLIST_H
