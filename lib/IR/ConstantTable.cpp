//===- ConstantTable.cpp - Tables in constant memory ----------------------===//

#include "IR/ConstantTable.h"
#include "IR/AddressSpaces.h"
#include "llvm/IR/Constant.h"
#include "llvm/IR/GlobalVariable.h"

using namespace llvm;

GlobalVariable *KGPU::createTable(Module &M, Constant &Contents) {
  // The constructor inserts the variable into the module, which owns it. LLVM makes the name
  // unique if "table" is taken.
  auto *Table = new GlobalVariable(
      M, Contents.getType(), /*isConstant=*/true, GlobalValue::InternalLinkage,
      &Contents, "table", nullptr, GlobalValue::NotThreadLocal,
      CONSTANT_ADDR_SPACE);
  // Permits merging, so code mustn't rely on distinct addresses.
  Table->setUnnamedAddr(GlobalValue::UnnamedAddr::Global);
  return Table;
}
