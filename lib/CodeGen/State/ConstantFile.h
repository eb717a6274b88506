//===- ConstantFile.h - Who gets which constant registers -------*- C++ -*-===//
//
// All lanes of a program read the same constant registers, and arithmetic takes
// them as operands at no cost. Whoever wants some for the program asks here and
// gets those behind the last ones that are taken. What the runtime or the
// driver has placed comes first of all.
//
// Everything counts in components of 32 bits.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_CONSTANTFILE_H
#define KCLC_CODEGEN_STATE_CONSTANTFILE_H

#include "llvm/ADT/Optional.h"

namespace llvm {
namespace KGPU {

/// What registers are taken for. Each use has a limit of its own.
enum class ConstantUse {
  Buffer, ///< Parts of constant buffers that the driver copies.
  Copy,   ///< The same, and other memory, copied by the preamble.
  Result, ///< What the preamble will compute.
  Data,  ///< What the program's metadata places, such as results that it names.
  Table, ///< Constant data of the program.
  Literal ///< Numbers that instructions have no room for.
};

class ConstantFile {
public:
  /// Nobody has laid it out yet: there is nothing to take.
  ConstantFile() = default;
  /// Of \p Size components those up to \p Begin have their use. As many as
  /// \p Tables needs are kept from buffers.
  ConstantFile(unsigned Begin, unsigned Size, unsigned Tables = 0)
      : End(Begin), Size(Size), Tables(Tables) {}

  /// The first of \p Count components in a row; none beyond the limit.
  Optional<unsigned> take(unsigned Count, ConstantUse For,
                          unsigned Alignment = 1);
  /// How many there still are.
  unsigned getRoom(ConstantUse For, unsigned Alignment = 1) const;
  /// Behind the last one that is taken.
  unsigned getEnd() const { return End; }

  /// Where the arguments of kernels begin.
  unsigned getFirstArgument() const { return FirstArgument; }
  void setFirstArgument(unsigned Component) { FirstArgument = Component; }

  /// Behind the last one that the finished program names, which its driver has
  /// to provide. Not all that are taken are read, and those from \p Provided on
  /// are there anyway.
  unsigned getUsedEnd() const { return UsedEnd; }
  void use(unsigned Component) {
    if (Component < Provided)
      UsedEnd = std::max(UsedEnd, Component + 1);
  }
  void setProvided(unsigned Begin) { Provided = Begin; }
  /// Drivers may fill no more than the first ones before a shader starts. What
  /// the preamble stores may lie anywhere.
  void setFilled(unsigned End) { Filled = End; }

private:
  unsigned getLimit(ConstantUse For) const;

  unsigned End = 0, Size = 0, Tables = 0;
  unsigned FirstArgument = 80; ///< Without constant tables in front of them.
  unsigned UsedEnd = 0, Provided = ~0u, Filled = ~0u;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_CONSTANTFILE_H
