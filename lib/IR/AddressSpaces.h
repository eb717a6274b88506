//===- AddressSpaces.h - Address spaces -------------------------*- C++ -*-===//

#ifndef KCLC_IR_ADDRESSSPACES_H
#define KCLC_IR_ADDRESSSPACES_H

namespace llvm {

enum AddressSpace : unsigned {
  PRIVATE_ADDR_SPACE = 0,
  GLOBAL_ADDR_SPACE = 1,
  CONSTANT_ADDR_SPACE = 2,
  LOCAL_ADDR_SPACE = 3,
  GENERIC_ADDR_SPACE = 4,
  /// Uniform registers, which all lanes of a wave share.
  UNIFORM_REGISTER_ADDR_SPACE = 5,
  /// Data in the constant file. Pointers are 32-bit offsets in bytes from its
  /// start. Only exists between passes of the code generator.
  CONSTANT_FILE_ADDR_SPACE = 6,
};

} // namespace llvm

#endif // KCLC_IR_ADDRESSSPACES_H
