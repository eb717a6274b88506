//===- RegisterReads.h - Constant data read from registers ------*- C++ -*-===//
//
// Constant data that fits into the constant file needs no loads from memory.
// Pointers into such data move to an address space of their own, where they
// count bytes from the start of the data and take one register in either form.
// Each load through them says where the data is (ConstantFileLocation.h).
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

/// Whether \p I computes an address from others that it is given.
bool isAddress(const Instruction &I);

/// Removes all that is computed from the address \p Root, unless somebody reads
/// there or asks for the address itself.
bool removeUnreadAddresses(Value &Root);

class RegisterReads {
public:
  /// Finds all reads through \p Root, which no constant expression may use.
  /// False if there are none, or if anything happens that registers cannot
  /// serve: a write, a read of another size than \p ScalarBits, ... The only
  /// writes are copies of whole rows into the first \p WritableRows.
  bool collect(Value &Root, unsigned ScalarBits, unsigned WritableRows = 0);
  /// Finds the reads of a copy in private memory, which may have any size.
  bool collect(Value &Root) { return collect(Root, AnySize); }

  /// Lets the reads start from \p Data, which lives in the space of constant
  /// registers, instead of the root.
  void redirect(GlobalVariable &Data, const ConstantFileLocation &Location);
  /// Lets them start from what \p GetData returns for each function.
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
