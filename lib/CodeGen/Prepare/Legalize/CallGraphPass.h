//===- CallGraphPass.h - Which kernels reach which functions --------------===//
//
// Machine passes work on one function at a time, but what a callee needs shows
// in the records of the kernels that call it. This pass walks the call graph
// from the leaves up, before selection, and tells the module's state
//
// - an order in which every function comes after those that it calls,
// - the kernels that reach each function, and how deep calls go below a kernel,
// - properties that a kernel has because of intrinsics somewhere below it.
//
// Recursion was refused long before.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_LEGALIZE_CALLGRAPHPASS_H
#define KCLC_CODEGEN_PREPARE_LEGALIZE_CALLGRAPHPASS_H

namespace llvm {
class ModulePass;
namespace KGPU {
class KGPUModuleState;
}

/// Without a state, as the registry makes it, the pass throws away what it
/// finds.
ModulePass *createKGPUCallGraphSCCPass(KGPU::KGPUModuleState *State = nullptr);

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_LEGALIZE_CALLGRAPHPASS_H
