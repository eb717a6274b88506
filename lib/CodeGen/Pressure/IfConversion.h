//===- IfConversion.h - If-conversion: selects in place of a branch -------===//

#ifndef KCLC_CODEGEN_PRESSURE_IFCONVERSION_H
#define KCLC_CODEGEN_PRESSURE_IFCONVERSION_H

namespace llvm {
class MachineBasicBlock;

namespace KGPU {

/// A branch whose paths meet again at once.
struct ShortBranch {
  MachineBasicBlock *Head;
  MachineBasicBlock *Side;
  MachineBasicBlock *Other; ///< Null where the second path leads to the join.
  MachineBasicBlock *Join;
};

/// Whether the branch can be replaced by selects, and would not be the same for
/// all work-items anyway.
bool canConvert(const ShortBranch &Branch);
/// Moves both sides into the head, which then goes on to the join, and deletes
/// their blocks.
void convert(const ShortBranch &Branch);

/// Whether work-items may disagree about the branch.
bool mayPart(const ShortBranch &Branch);
/// Moves one side into the head, whose branch then leads to the join or to the
/// other side, and deletes its block.
void hoistSide(const ShortBranch &Branch);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PRESSURE_IFCONVERSION_H
