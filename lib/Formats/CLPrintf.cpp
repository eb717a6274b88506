//===- CLPrintf.cpp - Format the output of printf in kernels --------------===//

#include "Formats/CLPrintf.h"
#include "Formats/ObjectSections.h"
#include "llvm/ADT/APFloat.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace {

// Turns the records that kernels leave in a printf buffer into text. The constructor bounds the
// metadata and the records; Deserialization splits the metadata into entries and runs a
// RecordPrinter for each record. The printer walks the format string, takes each argument's value
// from the entry or from the record, and hands snprintf one value at a time. Records carry no
// length, so the next one can be found only after the whole entry has been walked. The read
// position, the output position and the remaining space are therefore references shared with
// Deserialization. A nonzero Status stops the work.
constexpr StringLiteral IntegerLetters = "cCdiouxX";
constexpr StringLiteral FloatLetters = "eEfFgGaA";

/// A conversion specification of the format string, from "%" to its letter.
struct Conversion {
  std::string Flags; ///< Includes width and precision.
  unsigned Elements = 0;
  StringRef Length; ///< h, hh, hl, l, another length modifier of C, or empty.
  char Letter;

  /// Consumes the conversion at the start of \p Format, after the "%". Returns
  /// false if snprintf couldn't print it from a single value.
  bool parse(StringRef &Format);
  // Leaves out the modifier of the source, since the callers pick one that fits the C type they
  // pass. "%08lx" has the Flags "08", so getText("ll") gives "%08llx".
  std::string getText(StringRef NewLength = "") const {
    return "%" + Flags + NewLength.str() + Letter;
  }
};

// Splits "5.2v4hlf" into Flags "5.2", Elements 4, Length "hl" and Letter 'f'. The order of the
// steps is the order in which the parts must appear.
bool Conversion::parse(StringRef &Format) {
  auto Take = [&](StringRef Characters) {
    StringRef Rest = Format.ltrim(Characters);
    StringRef Taken = Format.drop_back(Rest.size());
    Format = Rest;
    return Taken;
  };
  Flags = Take("-+ #0").str();
  const StringRef Width = Take("0123456789"), Precision = Take(".0123456789");
  // Such a width would make snprintf write a gigabyte of spaces.
  constexpr size_t MaxDigits = 6;
  if (Width.size() > MaxDigits || Precision.size() > 1 + MaxDigits)
    return false;
  Flags += (Width + Precision).str();
  // consumeInteger returns true on failure, so a "v" without a number is rejected. Elements stays
  // 0 for a scalar.
  if (Format.consume_front("v") && Format.consumeInteger(10, Elements))
    return false;
  Length = Take("hljLqtz");
  if (Format.empty())
    return false;
  Letter = Format.front();
  Format = Format.drop_front();
  // Also rejects "*" and "n": nothing above consumes them, so they arrive here as the letter.
  // snprintf would expect a further argument or a pointer for them.
  return (IntegerLetters + FloatLetters + "ps").str().find(Letter) !=
         std::string::npos;
}

/// An argument with its value.
struct PrintfArgument {
  const Arg_Metadata *Entry;
  ArrayRef<uint8_t> Value;

  // Assembles the value byte by byte because it may be unaligned: the bytes 34 12 00 00 give
  // 0x1234. Size can be at most 8, and the caller must keep Offset + Size within Value.
  uint64_t getBits(unsigned Offset, unsigned Size) const {
    uint64_t Bits = 0;
    for (unsigned I = 0; I < Size; ++I)
      Bits |= uint64_t(Value[Offset + I]) << (8 * I);
    return Bits;
  }
};

/// Formats one record.
class RecordPrinter {
public:
  RecordPrinter(ArrayRef<uint8_t> Entry, ArrayRef<uint8_t> &Values, char *&Out,
                size_t &Space)
      : Entry(Entry), Values(Values), Out(Out), Space(Space) {}

  CLPrintf::Status print();

private:
  /// Gets the next argument. Returns false if the entry or the record is too
  /// short.
  bool next(PrintfArgument &A);
  CLPrintf::Status printConversion(const Conversion &C);
  CLPrintf::Status printVector(Conversion C, const PrintfArgument &A);
  CLPrintf::Status printInteger(const Conversion &C, uint64_t Bits,
                                unsigned Size);
  CLPrintf::Status printString(const Conversion &C, const PrintfArgument &A);
  CLPrintf::Status append(StringRef Text);
  template <typename T>
  CLPrintf::Status format(const std::string &Format, T Value);

  ArrayRef<uint8_t> Entry; ///< Remaining arguments.
  // Runtime values and all records after them. Taking a value moves the caller's position, too.
  ArrayRef<uint8_t> &Values;
  char *&Out;
  size_t &Space;
};

} // namespace

// A vector conversion adds a single letter and "%%" adds none: "%d%%%v4f" gives "df".
std::string CLPrintf::getLetters(StringRef Format) {
  std::string Letters;
  for (;;) {
    Format = Format.substr(Format.find('%')).drop_front(!Format.empty());
    if (Format.consume_front("%"))
      continue;
    Conversion C;
    if (Format.empty() || !C.parse(Format))
      return Letters;
    Letters += C.Letter;
  }
}

CLPrintf::Status RecordPrinter::append(StringRef Text) {
  // Space doesn't count the terminating zero, so text that fills it exactly still fits. Nothing is
  // written on failure.
  if (Text.size() > Space)
    return CLPrintf::BufferTooSmall;
  Out = copy(Text, Out);
  Space -= Text.size();
  return CLPrintf::Printed;
}

template <typename T>
CLPrintf::Status RecordPrinter::format(const std::string &Format, T Value) {
  // Space + 1 includes the terminating zero, which the next piece of text overwrites. If the text
  // is cut off, Out doesn't move, so the zero that Deserialization writes there hides the partial
  // output.
  const int Length = snprintf(Out, Space + 1, Format.c_str(), Value);
  if (Length < 0 || size_t(Length) > Space)
    return CLPrintf::BufferTooSmall;
  // Removes zeros, which "%c" can print, since they would end the text.
  char *End = std::remove(Out, Out + Length, '\0');
  Space -= End - Out;
  Out = End;
  return CLPrintf::Printed;
}

bool RecordPrinter::next(PrintfArgument &A) {
  A.Entry = recordAt<Arg_Metadata>(Entry, 0);
  // The lower bound on arg_size keeps the subtraction below from wrapping around, and ensures that
  // each call shortens Entry, so that loops over the arguments end.
  if (!A.Entry || A.Entry->arg_size > Entry.size() ||
      A.Entry->arg_size < sizeof(Arg_Metadata))
    return false;
  const ArrayRef<uint8_t> Source =
      A.Entry->is_runtime_value
          ? Values
          : Entry.slice(sizeof(Arg_Metadata),
                        A.Entry->arg_size - sizeof(Arg_Metadata));
  if (A.Entry->data_size > Source.size())
    return false;
  // A constant may be followed by padding. With 8 bytes after the header and a data_size of 6, the
  // last 2 are skipped, because Entry advances by arg_size. In the record, only data_size counts.
  A.Value = Source.take_front(A.Entry->data_size);
  if (A.Entry->is_runtime_value)
    Values = Values.drop_front(A.Entry->data_size);
  Entry = Entry.drop_front(A.Entry->arg_size);
  return true;
}

static StringRef getString(const PrintfArgument &A) {
  StringRef Text(reinterpret_cast<const char *>(A.Value.data()),
                 A.Value.size());
  // The text may fill the whole value without a zero, so the size is a limit as well.
  return Text.take_until([](char C) { return !C; });
}

// Alternates between literal text and conversions. After the text, the arguments left over are
// still taken, since their runtime values lie before the next record.
CLPrintf::Status RecordPrinter::print() {
  PrintfArgument Format;
  if (!next(Format))
    return CLPrintf::BadArgument;
  for (StringRef Rest = getString(Format); !Rest.empty();) {
    const size_t Sign = Rest.find('%');
    if (CLPrintf::Status S = append(Rest.substr(0, Sign)))
      return S;
    // Without another "%", Sign is npos and Rest becomes empty, which ends the loop after the
    // literal text.
    Rest = Rest.substr(Sign).drop_front(Sign != StringRef::npos);
    CLPrintf::Status S = CLPrintf::Printed;
    if (Rest.consume_front("%"))
      S = append("%");
    else if (Sign != StringRef::npos) {
      Conversion C;
      S = C.parse(Rest) ? printConversion(C) : CLPrintf::BadConversion;
    }
    if (S)
      return S;
  }
  // The record also contains arguments that the format doesn't use.
  for (PrintfArgument Unused; !Entry.empty();)
    if (!next(Unused))
      return CLPrintf::BadRecord;
  return CLPrintf::Printed;
}

CLPrintf::Status RecordPrinter::printConversion(const Conversion &C) {
  // An entry with no room for another argument means that the format has more conversions than
  // arguments. If next() fails after this check, the data is inconsistent instead.
  if (Entry.size() < sizeof(Arg_Metadata))
    return CLPrintf::MissingArgument;
  PrintfArgument A;
  if (!next(A))
    return CLPrintf::BadRecord;
  if (C.Elements)
    return printVector(C, A);
  const uint32_t Type = A.Entry->type_id, Size = A.Value.size();
  if (C.Letter == 's')
    return printString(C, A);
  if (C.Letter == 'p') {
    if (Type != Arg_Metadata::Pointer || !A.Entry->is_runtime_value)
      return CLPrintf::BadArgument;
    // Ignores flags and width. A 4-byte pointer gets 8 hexadecimal digits, any other size gets 16.
    return Size == 4
               ? format("%08x", uint32_t(A.getBits(0, 4)))
               : format("%016llx",
                        (unsigned long long)A.getBits(0, std::min(Size, 8u)));
  }
  if (is_contained(IntegerLetters, C.Letter)) {
    if ((Type != Arg_Metadata::Integer && Type != Arg_Metadata::Pointer) ||
        (Size != 4 && Size != 8))
      return CLPrintf::BadArgument;
    return printInteger(C, A.getBits(0, Size), Size);
  }
  if (Type == Arg_Metadata::Double && Size == 8)
    return format(C.getText(), BitsToDouble(A.getBits(0, 8)));
  // Variadic functions receive a float as a double, so the same conversion text serves both types.
  if (Type == Arg_Metadata::Float && Size == 4)
    return format(C.getText(), double(BitsToFloat(A.getBits(0, 4))));
  return CLPrintf::BadConversion;
}

/// Returns the length modifier for the elements of a vector argument. Many
/// programs omit it ("%v4f").
static StringRef getElementLength(const PrintfArgument &A) {
  // Also protects the division below from a count of zero.
  if (A.Entry->num_elements < 2)
    return "";
  switch (A.Value.size() / A.Entry->num_elements) {
  case 1:
    return "hh";
  case 2:
    return "h";
  case 4:
    return "hl";
  case 8:
    return "l";
  default:
    return "";
  }
}

// Prints the elements separated by commas, such as "1,2,3,4" for "%v4d", with flags and width
// applied to each one. C is a copy because a missing modifier is filled in: 16 bytes in 4 elements
// give "hl".
CLPrintf::Status RecordPrinter::printVector(Conversion C,
                                            const PrintfArgument &A) {
  if (C.Length.empty())
    C.Length = getElementLength(A);
  const unsigned Size = StringSwitch<unsigned>(C.Length)
                            .Case("hh", 1)
                            .Case("h", 2)
                            .Case("hl", 4)
                            .Case("l", 8)
                            .Default(0);
  const bool IsInteger = A.Entry->type_id == Arg_Metadata::Integer;
  if (!Size ||
      !is_contained(IsInteger ? IntegerLetters : FloatLetters, C.Letter))
    return CLPrintf::BadConversion;
  // Ensures that every element read below lies within the value. The product is computed in 64
  // bits so that a huge count from the format can't wrap around to a matching size.
  if (C.Elements != A.Entry->num_elements ||
      uint64_t(Size) * C.Elements != A.Value.size())
    return CLPrintf::MissingArgument;
  for (unsigned I = 0; I < C.Elements; ++I) {
    if (I)
      if (CLPrintf::Status S = append(","))
        return S;
    const uint64_t Bits = A.getBits(I * Size, Size);
    // Stays in place if no branch below handles the element type with this size.
    CLPrintf::Status S = CLPrintf::BadConversion;
    if (IsInteger)
      S = printInteger(C, Bits, Size);
    else if (A.Entry->type_id == Arg_Metadata::Half && Size == 2)
      S = format(
          C.getText(),
          double(
              APFloat(APFloat::IEEEhalf(), APInt(16, Bits)).convertToFloat()));
    else if (A.Entry->type_id == Arg_Metadata::Float && Size == 4)
      S = format(C.getText(), double(BitsToFloat(Bits)));
    if (S)
      return S;
  }
  return CLPrintf::Printed;
}

// Two cases: 8 bytes with a 64-bit modifier print in full as "ll", and everything else prints from
// the low 32 bits. "%d" with an 8-byte value therefore shows its lower half, and "%ld" with a
// 4-byte value prints as "%d".
CLPrintf::Status RecordPrinter::printInteger(const Conversion &C, uint64_t Bits,
                                             unsigned Size) {
  // "%zu" prints a size_t of either width.
  if (Size == 8 && C.Length.find_first_of("ljqtz") != StringRef::npos)
    return format(C.getText("ll"), Bits);
  // "hl" means 32 bits in a vector, like no modifier in a scalar.
  const bool IsShort = C.Length == "h" || C.Length == "hh";
  // The bits aren't sign-extended; snprintf does that through the modifier. A 16-bit element
  // 0xFFFF prints as -1 with "%hd", but would print as 65535 with "%d".
  return format(C.getText(IsShort ? C.Length : ""), uint32_t(Bits));
}

CLPrintf::Status RecordPrinter::printString(const Conversion &C,
                                            const PrintfArgument &A) {
  const bool IsPointer = A.Entry->type_id == Arg_Metadata::Pointer;
  // The record would hold just an address or a number here, not characters.
  if (A.Entry->is_runtime_value && (IsPointer || A.Entry->num_elements == 1))
    return CLPrintf::BadArgument;
  // The copy supplies the terminating zero that the value may lack, and lives until format
  // returns.
  if (IsPointer || A.Entry->is_runtime_value)
    return format(C.getText(), getString(A).str().c_str());
  // A constant null pointer can appear as a 4-byte integer zero.
  if (A.Entry->type_id == Arg_Metadata::Integer && A.Value.size() == 4 &&
      A.getBits(0, 4) == 0)
    return format(C.getText(), "(null)");
  return CLPrintf::MissingArgument;
}

CLPrintf::CLPrintf(const void *Metadata, const void *Buffer) {
  const auto *M = static_cast<const uint8_t *>(Metadata);
  const auto *B = static_cast<const uint8_t *>(Buffer);
  const auto &Header = *static_cast<const Printf_Header *>(Metadata);
  const auto &Start = *static_cast<const Printf_BufferHeader *>(Buffer);
  // A count above INT32_MAX becomes negative, as does the limit below for a capacity smaller than
  // the header. Both leave Records empty. With a capacity of 1024 and a 12-byte header, at most
  // 1012 bytes are read.
  int32_t Used = Start.used_bytes;
  // The buffer may be corrupt, since kernels can write to it. A runtime may not
  // set the capacity: used_bytes is then the only limit.
  if (Start.Capacity)
    Used = std::min<int64_t>(Used, int64_t(Start.Capacity) - sizeof(Start));
  if (Header.next_printf_buf > sizeof(Printf_Header))
    this->Metadata = {M, Header.next_printf_buf};
  if (Used > 0)
    Records = {B + sizeof(Start), size_t(Used)};
}

/// Collects the entries by index. Returns false if one isn't where the metadata
/// says.
static bool findEntries(ArrayRef<uint8_t> Metadata,
                        std::vector<ArrayRef<uint8_t>> &Entries) {
  const auto *Header = recordAt<Printf_Header>(Metadata, 0);
  if (!Header)
    return true; // The program has no printf.
  Metadata = Metadata.drop_front(sizeof(*Header));
  for (uint32_t I = 0; I < Header->num_printfs; ++I) {
    // Entries must be stored in the order of their index, since a record's index is used directly
    // as a position in the vector.
    const auto *Entry = recordAt<Printf_Metadata>(Metadata, 0);
    if (!Entry || Entry->printf_index != I ||
        Entry->printf_size < sizeof(*Entry) ||
        Entry->printf_size > Metadata.size())
      return false;
    // Keeps only the arguments. The slices point into the metadata, which has to outlive them.
    Entries.push_back(
        Metadata.slice(sizeof(*Entry), Entry->printf_size - sizeof(*Entry)));
    Metadata = Metadata.drop_front(Entry->printf_size);
  }
  return true;
}

int CLPrintf::Deserialization(char *Out, unsigned long Length) const {
  // Returns without writing even a terminating zero, so Out must not be read after this.
  if (Length < 2)
    return BufferTooSmall;
  // The limit of snprintf.
  size_t Space = std::min<size_t>(Length, INT_MAX) - 1;
  std::vector<ArrayRef<uint8_t>> Entries;
  Status Result = findEntries(Metadata, Entries) ? Printed : BadArgument;
  for (ArrayRef<uint8_t> Rest = Records; !Rest.empty() && !Result;) {
    // Without any entries, every index is out of range, so a record in the buffer of a program
    // without printf is an error.
    const auto *Index = recordAt<KGPUObj::u32>(Rest, 0);
    if (!Index || *Index >= Entries.size()) {
      Result = BadRecord;
      break;
    }
    Rest = Rest.drop_front(sizeof(*Index));
    // Going back to Start drops the text of a failed record. Space isn't restored, which doesn't
    // matter because the loop ends with the error.
    char *Start = Out;
    Result = RecordPrinter(Entries[*Index], Rest, Out, Space).print();
    if (Result && Result != MissingArgument)
      Out = Start;
  }
  *Out = 0;
  return Result;
}
