//===- KGPUCodegenFixedPipeline.h - Code generation of small shaders ------===//
//
// Graphics shaders of one or a few blocks are compiled by the hundred while a
// program waits for them. They take this shorter pipeline, from IR to the
// program object, with the fast allocator and without the optimisations that
// need loops or calls.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_PIPELINE_KGPUCODEGENFIXEDPIPELINE_H
#define KCLC_PIPELINE_KGPUCODEGENFIXEDPIPELINE_H

namespace llvm {
class KGPUTargetMachine;
class Module;
class PassList;
class RequestObjects;

class KGPUCodegenFixedPipeline {
public:
  KGPUCodegenFixedPipeline(KGPUTargetMachine &TM, RequestObjects &Objects)
      : TM(TM), Objects(Objects) {}

  /// \p Object receives a buffer made by new char[], \p Size its bytes; a
  /// module without a function body leaves both as they are. Afterwards the
  /// compile status of the target machine tells whether the program can run.
  void runOnModule(Module &M, char *&Object, unsigned &Size);

private:
  void addIRPasses(const Module &M, PassList &Passes) const;
  void addMachinePasses(PassList &Passes) const;

  KGPUTargetMachine &TM;
  RequestObjects &Objects;
  /// Loads of constants have moved into a preamble. What prepares the code for
  /// selection then has to run behind the passes that take the preamble apart.
  bool HasPreload = false;
};

} // namespace llvm

#endif // KCLC_PIPELINE_KGPUCODEGENFIXEDPIPELINE_H
