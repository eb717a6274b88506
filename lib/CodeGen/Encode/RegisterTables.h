//===- RegisterTables.h - Free register tables of finished functions ------===//
//
// All machine functions are kept until the module is encoded. Each has a use
// list for every register of the GPU, mostly constant ones: 50 KB that are
// unused after the last pass over the function. With thousands of kernels, the
// allocation of these lists takes longer than compiling. The tables of virtual
// registers, which are unused as well, have another 15 KB.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_REGISTERTABLES_H
#define KCLC_CODEGEN_ENCODE_REGISTERTABLES_H

namespace llvm {
class FunctionPass;

/// Has to be the last pass over each function: register operands can't be
/// added, changed or removed any more.
FunctionPass *createRegisterTableReleasePass();

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_REGISTERTABLES_H
