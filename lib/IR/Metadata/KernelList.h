//===- KernelList.h - What a module says of its kernels ---------*- C++ -*-===//
//
// The named metadata "opencl.kernels" has an entry for each kernel: the
// function, and lists that begin with their names and go on with a value for
// each parameter ("arg_name_type", "arg_name", "arg_type_qual") or with a
// number
// ("kernel_index", from 1).
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_METADATA_KERNELLIST_H
#define KCLC_IR_METADATA_KERNELLIST_H

#include "llvm/ADT/StringRef.h"

namespace llvm {
class Function;
class MDNode;
class Module;
class NamedMDNode;

namespace KGPU {

/// Null without kernels.
NamedMDNode *getKernelList(const Module &M);
NamedMDNode &getOrInsertKernelList(Module &M);

/// The function that an entry of this list, or of another one that begins with
/// a function, speaks of; null if it was removed.
Function *getListedFunction(const MDNode &Entry);
/// The entry of \p F in such a list; null without one.
MDNode *findEntry(const NamedMDNode *List, const Function &F);
/// The list of that name in an entry; null without one.
const MDNode *findDetail(const MDNode &Entry, StringRef Name);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_KERNELLIST_H
