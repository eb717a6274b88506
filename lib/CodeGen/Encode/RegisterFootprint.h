//===- RegisterFootprint.h - How many registers a program needs -----------===//
//
// The driver divides the register file by these numbers, so a register that is
// missed here is shared with another wave.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_REGISTERFOOTPRINT_H
#define KCLC_CODEGEN_ENCODE_REGISTERFOOTPRINT_H

#include "llvm/ADT/SmallSet.h"
#include "llvm/CodeGen/TargetRegisterInfo.h"

namespace llvm {

class KGPURegisterFootprint {
public:
  /// Components of one register file up to the highest one in use.
  struct File {
    unsigned Components = 0;

    void add(unsigned Component) {
      Components = std::max(Components, Component + 1);
    }
    void merge(File Other) {
      Components = std::max(Components, Other.Components);
    }
    /// In registers of four components.
    unsigned registers() const { return (Components + 3) / 4; }
  };

  /// \p SplitPools counts the registers from 32 on in files of their own.
  explicit KGPURegisterFootprint(bool SplitPools = false)
      : SplitPools(SplitPools) {}

  /// Component \p Number, as instruction words have it. Uniform registers need
  /// their class.
  void addFull(unsigned Number, const TargetRegisterClass *RC);
  void addHalf(unsigned Number, const TargetRegisterClass *RC);
  void merge(const KGPURegisterFootprint &Other);

  // What the driver is told. It knows only two numbers: with split pools they
  // stand for the low and the high pool, whose half registers share the room of
  // the full ones.
  unsigned getFullRegisters() const;
  unsigned getHalfRegisters() const;
  unsigned getFullComponents() const;
  unsigned getHalfComponents() const;

  File Full, Half;         ///< without split pools
  File FullLow, HalfLow;   ///< registers 0 to 31 of split pools
  File FullHigh, HalfHigh; ///< the others
  unsigned UniformRegisters = 0;

private:
  bool SplitPools;
};

} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_REGISTERFOOTPRINT_H
