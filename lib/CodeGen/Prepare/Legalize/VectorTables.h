//===- VectorTables.h - Put indexed constant vectors into tables ----------===//
//
// To extract an element of a constant vector in registers with a dynamic index,
// each element would first have to be moved to a register. An array in the
// constant file can be read with the same index, and occupies no general
// registers:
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

/// The constant arrays of one module that replace vectors.
class VectorTables {
public:
  /// Loads element \p Index of \p Vector. Returns null if an element is neither
  /// an integer nor a floating-point constant.
  Value *read(IRBuilder<> &B, Constant &Vector, Value &Index);
  void clear() { Tables.clear(); }

private:
  DenseMap<const Constant *, GlobalVariable *> Tables;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_LEGALIZE_VECTORTABLES_H
