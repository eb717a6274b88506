//===- DeviceEnqueue.h - Lower enqueued blocks to kernels -------*- C++ -*-===//
//
// Kernels can enqueue blocks, which are functions with captured variables. The
// runtime only launches kernels, so each enqueued block becomes one. The
// captured values are its first parameters:
//
//   enqueue_kernel(queue, flags, range, ^{ out[get_global_id(0)] = n; });
//
// becomes a kernel with the parameters out and n, and a call of
// __enqueue_kernel (cl/Queues.cl) with the kernel and its arguments.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_BUILTINS_DEVICEENQUEUE_H
#define KCLC_BUILTINS_DEVICEENQUEUE_H

namespace llvm {
class Module;

namespace KGPU {
/// Lowers enqueue_kernel and the queries of a kernel's properties, for which
/// Clang emits calls of its own runtime library.
///
/// With \p BindlessResources, the arguments of blocks are sorted: samplers,
/// read-only images, other images, the rest.
void lowerDeviceEnqueue(Module &M, bool BindlessResources);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_BUILTINS_DEVICEENQUEUE_H
