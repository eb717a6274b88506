//===- DeviceEnqueue.h - Kernels that kernels start -------------*- C++ -*-===//
//
// A program enqueues a block, which is code with values that it has captured.
// The runtime can only start kernels, so each enqueued block becomes one, with
// the captured values as its first parameters.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_DEVICEENQUEUE_H
#define KCLC_BUILTINS_DEVICEENQUEUE_H

namespace llvm {
class Module;

namespace KGPU {
/// Lowers enqueue_kernel and the queries about kernels, of which Clang makes
/// calls of its own runtime library.
///
/// A program with \p BindlessResources wants the arguments of blocks by kind:
/// samplers, images that are only read, other images, the rest.
void lowerDeviceEnqueue(Module &M, bool BindlessResources);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_DEVICEENQUEUE_H
