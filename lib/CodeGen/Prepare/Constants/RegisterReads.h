//===- RegisterReads.h - Read constant data from constant registers -------===//
//
// Data in constant registers needs no loads from memory. The class below finds
// all pointers that are derived from the address of some data, and moves them
// to a separate address space, in which they are byte offsets from the start of
// the data, and have 32 bits even if other pointers have 64. Metadata of each
// load specifies the registers that hold the data (ConstantFileLocation.h).
//
// In the same way, it can redirect loads to a copy of the data on the stack
// (StackTables.cpp).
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

/// Finds the loads of some data, and redirects them, for example to constant
/// registers.
class RegisterReads {
public:
  /// Finds all loads from \p Root, the address of the data. Returns false if
  /// there are none, or if there are uses that constant registers don't
  /// support, such as constant expressions, stores, or loads of other sizes
  /// than \p ScalarBits. Kernels can overwrite the data that an argument points
  /// to by copies of whole rows of 16 bytes (ConstantCopies.h): these are
  /// supported in the first \p WritableRows rows.
  bool collect(Value &Root, unsigned ScalarBits, unsigned WritableRows = 0);
  /// Finds loads of any size, to redirect them to private memory.
  bool collect(Value &Root) { return collect(Root, AnySize); }

  /// Makes the loads read \p Data, a variable in the address space of constant
  /// registers, at \p Location.
  void redirect(GlobalVariable &Data, const ConstantFileLocation &Location);
  /// Makes the loads of each function read from the address that \p GetData
  /// returns for it.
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
