//===- ShaderChain.h - Run shaders that waves execute in turn -------------===//
//
// Before a geometry or hull shader, the hardware starts no new waves: those of
// the previous shader continue with it when they execute chsh. They keep their
// local memory, which the waves of a group share, and the registers that both
// shaders declare: an input of the next shader is an output of the previous one
// with the same name, or an input that the previous one has kept.
//
// No value is moved: it is an error if the two program objects name different
// registers. The driver has to assign them, as in Stages/given-places.ll.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_SHADERCHAIN_H
#define KCLC_MODEL_SHADERCHAIN_H

#include "Shader.h"

namespace model {

/// Returns a component of an input of the first shader, or gets one of an
/// output of the last. Lanes are numbered in the group.
using GetInput = llvm::function_ref<uint32_t(
    const ShaderSymbol &, unsigned Component, unsigned Lane)>;
using SetOutput = llvm::function_ref<void(
    const ShaderSymbol &, unsigned Component, unsigned Lane, uint32_t Value)>;

/// The lanes of a group of waves.
struct GroupLanes {
  unsigned Count;
  unsigned PerWave = MaxLanes;
  /// Whether a lane executes a shader, by its position in the chain. All do if
  /// this is empty.
  std::function<bool(unsigned Position, unsigned Lane)> Executes = nullptr;
};

/// Runs \p Chain on a group of waves, which start with the first shader.
/// \p Output isn't called for lanes that are discarded or don't execute the
/// last shader. Returns an error message, or an empty string.
std::string runChain(llvm::ArrayRef<Shader *> Chain, const GroupLanes &Lanes,
                     GetInput Input, SetOutput Output, GlobalMemory &Memory,
                     llvm::raw_ostream *Trace = nullptr);

} // namespace model

#endif // KCLC_MODEL_SHADERCHAIN_H
