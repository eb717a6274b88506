//===- FunctionEncoder.h - Encode the instructions of a function ----------===//

#ifndef KCLC_CODEGEN_ENCODE_FUNCTIONENCODER_H
#define KCLC_CODEGEN_ENCODE_FUNCTIONENCODER_H

#include "CodeGen/Encode/EncodeContext.h"
#include "CodeGen/Encode/Instr/InstrEncoder.h"
#include "CodeGen/Encode/SourceLines.h"

namespace llvm {

class KGPUFunctionEncoder {
public:
  /// \p Lines may be null.
  KGPUFunctionEncoder(KGPUEncodeContext &Context, KGPUSourceLines *Lines)
      : Context(Context), Lines(Lines),
        Encoder(Context.TM, Context.Program, Context.Code, Context.Facts) {}

  KGPUInstrEncoder &getInstrEncoder() { return Encoder; }

  /// Appends the code of \p MF to that of the module, and records its
  /// resources.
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
