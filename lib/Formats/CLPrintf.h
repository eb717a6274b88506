//===- CLPrintf.h - Format the output of printf in kernels ------*- C++ -*-===//
//
// The data of a printf call is split. The metadata of the program has an entry
// for each call: the format string, constant arguments and the types of the
// others. When a kernel executes the call, it appends a record to a buffer,
// with the entry's index and the values that it has computed. This class
// combines both. All integers are little-endian.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FORMATS_CLPRINTF_H
#define KCLC_FORMATS_CLPRINTF_H

#include "Formats/ObjectFormat.h"
#include "llvm/ADT/ArrayRef.h"
#include <vector>

namespace llvm {
/// The header of the metadata. The entries follow.
struct Printf_Header {
  KGPUObj::u32 buf_capacity;
  KGPUObj::u32 num_printfs;
  /// Size of the metadata in bytes, including this header.
  KGPUObj::u32 next_printf_buf;
};

/// The entry of one call. Its arguments follow; the first one is the format
/// string.
struct Printf_Metadata {
  KGPUObj::u32 printf_index; ///< The index that records use.
  KGPUObj::u32 printf_size;  ///< Includes all arguments.
  KGPUObj::u32 num_args;
};

/// An argument. The bytes of a constant follow.
struct Arg_Metadata {
  enum Type : uint32_t { Half = 1, Float, Double, Integer = 10, Pointer = 14 };

  KGPUObj::u32 arg_size; ///< From this argument to the next one.
  KGPUObj::u32 type_id;  ///< For a vector, the type of its elements.
  KGPUObj::u32 data_size;
  uint8_t is_runtime_value; ///< The value is in the record.
  uint8_t Unused[3];
  KGPUObj::u32 num_elements;
};

/// The header of the buffer that kernels write to. The records follow, without
/// alignment.
struct Printf_BufferHeader {
  KGPUObj::u32 Capacity; ///< Size of the buffer, set by the runtime.
  KGPUObj::u32 used_bytes;
  KGPUObj::u32 Overflow; ///< Set to 1 when a record doesn't fit.
};

class CLPrintf {
public:
  /// Return values of Deserialization.
  enum Status {
    Printed = 0,
    BadArgument = 1, ///< Also for a corrupt entry.
    BadRecord = 2,
    BufferTooSmall = 3,
    BadConversion = 4,
    MissingArgument = 5,
  };

  /// Characters that a record stores of a string argument whose value isn't
  /// constant.
  static constexpr unsigned MaxStringLength = 256;

  /// Returns the letters of all conversions in \p Format, up to the first
  /// invalid one.
  static std::string getLetters(StringRef Format);

  CLPrintf(const void *Metadata, const void *Buffer);

  /// Writes the text of all records and a terminating zero to \p Out, which has
  /// space for \p Length characters. After an error, the text ends before the
  /// record that caused it, or, with MissingArgument, within it.
  int Deserialization(char *Out, unsigned long Length) const;

private:
  ArrayRef<uint8_t> Metadata;
  ArrayRef<uint8_t> Records;
};

} // namespace llvm

#endif // KCLC_FORMATS_CLPRINTF_H
