//===- TextureHoisting.h - Texture fetches ahead of branches ----*- C++ -*-===//

#ifndef KCLC_CODEGEN_PRESSURE_TEXTUREHOISTING_H
#define KCLC_CODEGEN_PRESSURE_TEXTUREHOISTING_H

namespace llvm {
class FunctionPass;

/// Starts texture fetches in earlier blocks, where they cost no waves. Needs
/// SSA form.
FunctionPass *createKGPUGlobalTexHoist();

} // namespace llvm

#endif // KCLC_CODEGEN_PRESSURE_TEXTUREHOISTING_H
