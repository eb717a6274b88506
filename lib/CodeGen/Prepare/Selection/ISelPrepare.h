//===- ISelPrepare.h - The last changes to a function before selection ----===//
//
// Selection looks at one instruction at a time. Here neighbours join into what
// one machine instruction does, and what selection does not know becomes
// something that it does. Blocks end where work-items wait for each other.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_ISELPREPARE_H
#define KCLC_CODEGEN_PREPARE_SELECTION_ISELPREPARE_H

namespace llvm {
class FunctionPass;

FunctionPass *createKGPUISelPreparePass();

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_ISELPREPARE_H
