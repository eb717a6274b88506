//===- FunctionEncoder.h - Encode the instructions of a function ----------===//
//
// Encodes the machine instructions of a function as 64-bit words, and assembles
// inline assembly. Also records the size of the function, the registers that it
// uses, and the issue slots of its arithmetic.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_FUNCTIONENCODER_H
#define KCLC_CODEGEN_ENCODE_FUNCTIONENCODER_H

#include "CodeGen/Encode/EncodeContext.h"
#include "CodeGen/Encode/Instr/InstrEncoder.h"
#include "CodeGen/Encode/SourceLines.h"

namespace llvm {

class KGPUFunctionEncoder {
public:
  /// \p Lines gets the source line of each instruction; null if the program
  /// object contains no source lines.
  KGPUFunctionEncoder(KGPUEncodeContext &Context, KGPUSourceLines *Lines)
      : Context(Context), Lines(Lines),
        Encoder(Context.TM, Context.Program, Context.Code, Context.Facts) {}

  KGPUInstrEncoder &getInstrEncoder() { return Encoder; }

  /// Appends the code of \p MF to that of the module.
  void encode(MachineFunction &MF);

private:
  void encode(const MachineInstr &MI);
  void countLocalIDs();
  void checkAliasRegions(const MachineFunction &MF) const;

  KGPUEncodeContext &Context;
  KGPUSourceLines *Lines;
  KGPUInstrEncoder Encoder;
};

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_FUNCTIONENCODER_H
