//===- UndefInitialization.h - Zero for every undefined value -------------===//
//
// What an instruction reads for an undefined value is left over from something
// else. Zeros make every run the same.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_LEGALIZE_UNDEFINITIALIZATION_H
#define KCLC_CODEGEN_PREPARE_LEGALIZE_UNDEFINITIALIZATION_H

namespace llvm {
class ModulePass;

ModulePass *createKGPUUndefInitialization();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_LEGALIZE_UNDEFINITIALIZATION_H
