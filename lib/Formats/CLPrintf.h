//===- CLPrintf.h - What kernels print becomes text -------------*- C++ -*-===//
//
// A printf call is split in two. The program keeps its format string, constant
// arguments and the kinds of the others: the metadata, one entry for each call
// in the source. A kernel only writes the entry's number and the values that it
// has computed into a buffer, one record for each execution of a call. Here the
// two come together again. All numbers are little-endian.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_FORMATS_CLPRINTF_H
#define KCLC_FORMATS_CLPRINTF_H

#include "Formats/ObjectFormat.h"
#include "llvm/ADT/ArrayRef.h"
#include <vector>

namespace llvm {
/// At the start of the metadata. The entries follow.
struct Printf_Header {
  KGPUObj::u32 buf_capacity;
  KGPUObj::u32 num_printfs;
  KGPUObj::u32 next_printf_buf; ///< bytes in use, this header included
};

/// The entry of one call; its arguments follow, the format string first.
struct Printf_Metadata {
  KGPUObj::u32 printf_index; ///< by which records name the entry
  KGPUObj::u32 printf_size;  ///< with all arguments
  KGPUObj::u32 num_args;
};

/// One argument; the bytes of a constant follow.
struct Arg_Metadata {
  enum Type : uint32_t { Half = 1, Float, Double, Integer = 10, Pointer = 14 };

  KGPUObj::u32 arg_size; ///< from this argument to the next
  KGPUObj::u32 type_id;  ///< of the elements, for a vector
  KGPUObj::u32 data_size;
  uint8_t is_runtime_value; ///< the value is in the record
  uint8_t Unused[3];
  KGPUObj::u32 num_elements;
};

/// At the start of the buffer that kernels write. The records follow, without
/// any alignment.
struct Printf_BufferHeader {
  KGPUObj::u32 Capacity; ///< of the whole buffer, set by the runtime
  KGPUObj::u32 used_bytes;
  KGPUObj::u32 Overflow; ///< 1 once a record has found no room
};

class CLPrintf {
public:
  /// How decoding ends.
  enum Status {
    Printed = 0,
    BadArgument = 1, ///< also a damaged entry
    BadRecord = 2,
    NoRoom = 3,
    BadConversion = 4,
    MissingArgument = 5,
  };

  /// Of a text that only the kernel knows, a record has so many characters.
  static constexpr unsigned LongestText = 256;

  /// The letter of each conversion in \p Format, up to the first bad one.
  static std::string getLetters(StringRef Format);

  CLPrintf(const void *Metadata, const void *Buffer);

  /// Writes the text of all records and a terminating zero to \p Out, which has
  /// room for \p Length characters. After a failure the text ends with what
  /// came before it.
  int Deserialization(char *Out, unsigned long Length) const;

private:
  ArrayRef<uint8_t> Metadata;
  ArrayRef<uint8_t> Records;
};

} // namespace llvm

#endif // KCLC_FORMATS_CLPRINTF_H
