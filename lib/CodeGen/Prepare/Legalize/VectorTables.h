//===- VectorTables.h - Constant vectors that are read by an index --------===//
//
// A vector in registers has to be filled by a move for each element before an
// index can choose one. Constant data that lies in the constant file, as that
// of arrays does, can be read there by the same index, and takes no registers:
//
//   extractelement <8 x i32> <i32 3, i32 1, ...>, i32 %i
//
// becomes a load from an internal constant [8 x i32].
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_LEGALIZE_VECTORTABLES_H
#define KCLC_CODEGEN_PREPARE_LEGALIZE_VECTORTABLES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/IR/IRBuilder.h"

namespace llvm {
class Constant;
class GlobalVariable;

namespace KGPU {

/// The tables of one module.
class VectorTables {
public:
  /// Null if the elements are no numbers.
  Value *read(IRBuilder<> &B, Constant &Vector, Value &Index);
  void clear() { Tables.clear(); }

private:
  DenseMap<const Constant *, GlobalVariable *> Tables;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_LEGALIZE_VECTORTABLES_H
