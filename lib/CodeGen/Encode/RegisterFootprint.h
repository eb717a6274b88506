//===- RegisterFootprint.h - Count the registers of a program ---*- C++ -*-===//
//
// Computes the footprint of a function or program: how many registers of each
// file it needs, up to the highest one in its instructions. The driver
// allocates as many for each wave. A register that isn't counted would be
// shared with another wave.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_REGISTERFOOTPRINT_H
#define KCLC_CODEGEN_ENCODE_REGISTERFOOTPRINT_H

#include "llvm/ADT/SmallSet.h"
#include "llvm/CodeGen/TargetRegisterInfo.h"

namespace llvm {

class KGPURegisterFootprint {
public:
  /// The size of a register file, up to the highest component in use.
  struct File {
    unsigned Components = 0;

    void add(unsigned Component) {
      Components = std::max(Components, Component + 1);
    }
    void merge(File Other) {
      Components = std::max(Components, Other.Components);
    }
    /// The size in vec4 registers.
    unsigned registers() const { return (Components + 3) / 4; }
  };

  /// With \p SplitPools, registers from r32 on are counted separately.
  explicit KGPURegisterFootprint(bool SplitPools = false)
      : SplitPools(SplitPools) {}

  /// Adds the component with the encoding \p Number. Uniform registers need
  /// \p RC.
  void addFull(unsigned Number, const TargetRegisterClass *RC);
  void addHalf(unsigned Number, const TargetRegisterClass *RC);
  void merge(const KGPURegisterFootprint &Other);

  // The sizes for the driver, which only has two fields. With split pools,
  // "full" is the low pool and "half" the high pool. In each pool, half
  // registers overlap the full ones.
  unsigned getFullRegisters() const;
  unsigned getHalfRegisters() const;
  unsigned getFullComponents() const;
  unsigned getHalfComponents() const;

  File Full, Half;         ///< Without split pools.
  File FullLow, HalfLow;   ///< Registers 0 to 31 of split pools.
  File FullHigh, HalfHigh; ///< Registers 32 to 47 of split pools.
  unsigned UniformRegisters = 0;

private:
  bool SplitPools;
};

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_REGISTERFOOTPRINT_H
