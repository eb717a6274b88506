//===- KernelList.h - Metadata of a module's kernels ------------*- C++ -*-===//
//
// The named metadata "opencl.kernels" has an entry for each kernel:
//
//   !0 = !{void (i32 addrspace(1)*)* @f, !1, !2}
//   !1 = !{!"arg_name", !"out"}              a value for each argument
//   !2 = !{!"kernel_index", i32 1}           or a number, here counted from 1
//
// Other lists for arguments are "arg_name_type" and "arg_type_qual".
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

/// Returns null if the module has no kernels.
NamedMDNode *getKernelList(const Module &M);
NamedMDNode &getOrInsertKernelList(Module &M);

/// Returns the first operand of \p Entry, or null if that function was removed.
/// Also for other lists whose entries begin with a function.
Function *getListedFunction(const MDNode &Entry);
/// Returns the entry of \p F in such a list, or null.
MDNode *findEntry(const NamedMDNode *List, const Function &F);
/// Returns the operand of \p Entry that begins with \p Name, or null.
const MDNode *findDetail(const MDNode &Entry, StringRef Name);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_METADATA_KERNELLIST_H
