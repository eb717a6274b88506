//===- AddressSpaces.h - The kinds of memory that pointers name -----------===//

#ifndef KCLC_IR_ADDRESSSPACES_H
#define KCLC_IR_ADDRESSSPACES_H

namespace llvm {

enum AddressSpace : unsigned {
  PRIVATE_ADDR_SPACE = 0,
  GLOBAL_ADDR_SPACE = 1,
  CONSTANT_ADDR_SPACE = 2,
  LOCAL_ADDR_SPACE = 3,
  GENERIC_ADDR_SPACE = 4,
  /// Registers that all lanes of a wave share.
  UNIFORM_REGISTER_ADDR_SPACE = 5,
  /// Data in constant registers. A pointer counts bytes from its start, in 32
  /// bits. Only the code generator makes these, between its own passes.
  CONSTANT_FILE_ADDR_SPACE = 6,
};

} // namespace llvm

#endif // KCLC_IR_ADDRESSSPACES_H
