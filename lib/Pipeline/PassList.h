//===- PassList.h - Adding passes to a manager ------------------*- C++ -*-===//

#ifndef KCLC_PIPELINE_PASSLIST_H
#define KCLC_PIPELINE_PASSLIST_H

#include "llvm/ADT/STLExtras.h"

namespace llvm {
class Module;
class Pass;
class RequestObjects;
namespace legacy {
class PassManagerBase;
}

/// Adds passes in the order of their writing.
class PassList {
public:
  explicit PassList(legacy::PassManagerBase &PM) : PM(PM) {}

  /// Null stands for a pass that this program does not need.
  PassList &operator<<(Pass *P);
  PassList &aliasAnalyses();

private:
  legacy::PassManagerBase &PM;
};

/// Runs the passes that \p Add names over the module. The manager belongs to
/// \p Objects while it runs.
void runModulePasses(Module &M, RequestObjects &Objects,
                     function_ref<void(PassList &)> Add);

} // namespace llvm

#endif // KCLC_PIPELINE_PASSLIST_H
