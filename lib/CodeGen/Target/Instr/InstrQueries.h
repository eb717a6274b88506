//===- InstrQueries.h - All questions about instructions --------*- C++ -*-===//
//
// The static part of KGPUInstrInfo. The queries read constant tables and the
// instruction's operands; none allocates, and none depends on an instance.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_INSTR_INSTRQUERIES_H
#define KCLC_CODEGEN_TARGET_INSTR_INSTRQUERIES_H

#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "CodeGen/Target/Instr/MemoryQueries.h"
#include "CodeGen/Target/Instr/ModifierQueries.h"
#include "CodeGen/Target/Instr/OpcodeQueries.h"

namespace llvm {

class KGPUInstrQueries : public KGPUModifierQueries,
                         public KGPUMemoryQueries,
                         public KGPUOperandQueries,
                         public KGPUOpcodeQueries {};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_INSTR_INSTRQUERIES_H
