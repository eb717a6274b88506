//===- ConstantTable.h - Tables in constant memory --------------*- C++ -*-===//

#ifndef KCLC_IR_CONSTANTTABLE_H
#define KCLC_IR_CONSTANTTABLE_H

namespace llvm {
class Constant;
class GlobalVariable;
class Module;

namespace KGPU {

/// Creates an internal variable in constant memory with \p Contents. Tables
/// with the same contents may be merged.
GlobalVariable *createTable(Module &M, Constant &Contents);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_CONSTANTTABLE_H
