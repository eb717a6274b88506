//===- ConstantFile.h - Allocate constant registers -------------*- C++ -*-===//
//
// All kernels of a program share the constant registers, which instructions use
// as operands at no cost. Passes that place data there call take(), which
// allocates registers in ascending order, after those that the runtime or the
// driver has assigned.
//
// All numbers are 32-bit components.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_CONSTANTFILE_H
#define KCLC_CODEGEN_STATE_CONSTANTFILE_H

#include "llvm/ADT/Optional.h"

namespace llvm {
namespace KGPU {

/// The purpose of an allocation, which determines its limit.
enum class ConstantUse {
  Buffer, ///< Ranges of constant buffers that the driver copies.
  Copy,   ///< Constant buffers and other memory that the preamble copies.
  Result, ///< Values that the preamble computes.
  Data,   ///< Constants that the program's metadata places, and padding.
  Table,  ///< Constant data of the program.
  Literal ///< Constants that don't fit into immediates.
};

class ConstantFile {
public:
  /// An empty file, from which nothing can be allocated.
  ConstantFile() = default;
  /// A file of \p Size components, of which the first \p Begin are in use.
  /// \p Tables components are reserved: buffers can't have them.
  ConstantFile(unsigned Begin, unsigned Size, unsigned Tables = 0)
      : End(Begin), Size(Size), Tables(Tables) {}

  /// Allocates \p Count consecutive components and returns the first one, or
  /// None if that exceeds the limit.
  Optional<unsigned> take(unsigned Count, ConstantUse For,
                          unsigned Alignment = 1);
  /// The number of components that \p For can still allocate.
  unsigned getRoom(ConstantUse For, unsigned Alignment = 1) const;
  /// The end of the allocated components.
  unsigned getEnd() const { return End; }

  /// The first component of kernel arguments.
  unsigned getFirstArgument() const { return FirstArgument; }
  void setFirstArgument(unsigned Component) { FirstArgument = Component; }

  /// The end of the components that the finished program uses, which its driver
  /// has to provide. Allocated ones may be unused.
  unsigned getUsedEnd() const { return UsedEnd; }
  void use(unsigned Component) {
    if (Component < Provided)
      UsedEnd = std::max(UsedEnd, Component + 1);
  }
  /// Excludes components from \p Begin on from getUsedEnd(), since they are
  /// always provided.
  void setProvided(unsigned Begin) { Provided = Begin; }
  /// Sets the end of the components that the driver can write before a shader
  /// starts. The preamble can write all of them.
  void setFilled(unsigned End) { Filled = End; }

private:
  unsigned getLimit(ConstantUse For) const;

  unsigned End = 0, Size = 0, Tables = 0;
  unsigned FirstArgument = 80; ///< In programs without constant tables.
  unsigned UsedEnd = 0, Provided = ~0u, Filled = ~0u;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_CONSTANTFILE_H
