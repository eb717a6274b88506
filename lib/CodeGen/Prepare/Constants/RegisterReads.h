//===- RegisterReads.h - Read constant data from constant registers -------===//
//
// Data in constant registers needs no loads from memory. All pointers to such
// data move to a separate address space, in which they are byte offsets from
// the start of the data, and have 32 bits even if other pointers have 64.
// Metadata of each load specifies the registers that hold the data
// (ConstantFileLocation.h).
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_CONSTANTS_REGISTERREADS_H
#define KCLC_CODEGEN_PREPARE_CONSTANTS_REGISTERREADS_H

#include "IR/Metadata/ConstantFileLocation.h"
#include "llvm/ADT/SetVector.h"

namespace llvm {
class Function;
class GlobalVariable;
class Instruction;
class Value;

namespace KGPU {

/// Whether \p I derives a pointer from others: a GEP, bitcast, PHI or select.
bool isAddress(const Instruction &I);

/// Erases all pointers that are derived from \p Root. Returns false, and erases
/// none, if they have other users, such as loads.
bool removeDeadAddresses(Value &Root);

/// Finds the loads of some data, and makes them read a copy of it.
class RegisterReads {
public:
  /// Finds all loads through \p Root. Returns false if there are none, or if
  /// there are uses that constant registers don't support, such as constant
  /// expressions, stores, or loads of another size than \p ScalarBits. Only
  /// copies of whole rows may write, to the first \p WritableRows.
  bool collect(Value &Root, unsigned ScalarBits, unsigned WritableRows = 0);
  /// Finds loads of any size, for copies in private memory.
  bool collect(Value &Root) { return collect(Root, AnySize); }

  /// Replaces the root with \p Data, in the address space of constant
  /// registers.
  void redirect(GlobalVariable &Data, const ConstantFileLocation &Location);
  /// Replaces the root with the result of \p GetData for each function.
  void redirect(function_ref<Value &(Function &)> GetData);

  ArrayRef<Instruction *> getReads() const { return Reads.getArrayRef(); }

private:
  static constexpr unsigned AnySize = 0;
  bool addRowCopy(Instruction &Copy, unsigned WritableRows);

  Value *Root = nullptr;
  SmallSetVector<Instruction *, 16> Addresses, Reads, RowCopies;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_CONSTANTS_REGISTERREADS_H
