//===- BlockLength.h - How long a block takes, as it changes ----*- C++ -*-===//
//
// Asks only once what the instructions wait for, so that many changes of a
// block can be tried. Needs SSA form.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_BLOCKLENGTH_H
#define KCLC_CODEGEN_SCHEDULE_BLOCKLENGTH_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class MachineBasicBlock;
class MachineInstr;

namespace KGPU {

class BlockLength {
public:
  explicit BlockLength(const MachineBasicBlock &Block);

  /// The cycles until the last instruction has been issued: with the waits for
  /// fetches, on which all else may depend, and once more as if these took no
  /// time, since other waves issue meanwhile. \p Without: as if it weren't
  /// there.
  unsigned get(const MachineInstr *Without = nullptr) const;

  /// \p MI may stand anywhere behind what it reads.
  void add(const MachineInstr &MI);
  /// In front of the end of \p MI: nobody waits for it any more.
  void remove(const MachineInstr &MI);

private:
  struct Source {
    unsigned Place; ///< Of the instruction that writes it.
    unsigned Distance;
    bool IsSlow;
  };
  struct Step {
    unsigned SourcesEnd;
    bool IsRemoved;
  };

  SmallVector<Step, 0> Steps;
  SmallVector<Source, 0> Sources; ///< Of all steps, one after the other.
  DenseMap<const MachineInstr *, unsigned> Places;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_BLOCKLENGTH_H
