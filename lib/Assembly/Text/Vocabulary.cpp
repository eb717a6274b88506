//===- Vocabulary.cpp - Look up names in assembly -------------------------===//

#include "Assembly/Text/Vocabulary.h"
#include "Assembly/Check/Operations.h"
#include "llvm/ADT/SmallString.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;
using namespace llvm::KGPU::Asm;

#define GET_WORDS
#include "AssemblerWords.inc"
#undef GET_WORDS

bool llvm::KGPU::Asm::isWordCharacter(char Character) {
  return isAlnum(Character) || Character == '_';
}

static SmallString<32> toLowerCase(StringRef Text) {
  SmallString<32> Lower;
  for (char Character : Text)
    Lower.push_back(toLower(Character));
  return Lower;
}

/// Finds \p Word, in lower case, in \p Table, which is sorted by Text.
template <class T>
static const T *findEntry(ArrayRef<T> Table, StringRef Word) {
  const T *Found =
      partition_point(Table, [&](const T &Entry) { return Entry.Text < Word; });
  return Found != Table.end() && Found->Text == Word ? Found : nullptr;
}

Optional<Mnemonic> llvm::KGPU::Asm::findMnemonic(StringRef Text,
                                                 size_t &Length) {
  // Mnemonics contain dots: "ldib.blk.gpr".
  constexpr unsigned MaxParts = 4;
  size_t Ends[MaxParts];
  unsigned NumParts = 0;
  for (size_t End = 0; NumParts < MaxParts; ++End) {
    const size_t Start = End;
    while (End < Text.size() && isWordCharacter(Text[End]))
      ++End;
    if (End == Start)
      break;
    Ends[NumParts++] = End;
    if (End == Text.size() || Text[End] != '.')
      break;
  }
  const ArrayRef<MnemonicAttrs> Table = getMnemonics();
  const SmallString<32> Lower =
      toLowerCase(NumParts ? Text.take_front(Ends[NumParts - 1]) : "");
  while (NumParts--) {
    Length = Ends[NumParts];
    if (const auto *Found = findEntry(Table, Lower.substr(0, Length)))
      return Mnemonic(Found - Table.begin());
  }
  return None;
}

Optional<ModifierName> llvm::KGPU::Asm::findModifier(StringRef Word) {
  const ArrayRef<ModifierWord> Table = getModifierWords();
  const SmallString<32> Lower = toLowerCase(Word);
  const ModifierWord *Found = findEntry(Table, Lower);
  if (!Found) {
    // The table has "#" instead of the number: "offset#", "vl#" or just "#".
    const StringRef Front = Lower.str().rtrim("0123456789");
    if (Front.size() == Word.size())
      return None;
    Found = findEntry(Table, (Front + "#").str());
  }
  if (!Found)
    return None;
  return ModifierName(Found - Table.begin());
}

const KeywordAttrs *llvm::KGPU::Asm::findKeyword(StringRef Word) {
  return findEntry(makeArrayRef(Keywords), toLowerCase(Word));
}

Optional<PrefixName> llvm::KGPU::Asm::findPrefix(StringRef Word) {
  const auto *Found = find_if(PrefixNameWords, [&](StringRef Prefix) {
    return Word.equals_insensitive(Prefix);
  });
  if (Found == std::end(PrefixNameWords))
    return None;
  return PrefixName(Found - PrefixNameWords);
}

/// Returns the length of a mask at the start of \p Text, or 0. A mask has two
/// or four letters, each the component's own or "o".
static size_t getMaskLength(StringRef Text) {
  auto IsMaskLetter = [&](size_t I) {
    return I < Text.size() &&
           (toLower(Text[I]) == "xyzw"[I] || toLower(Text[I]) == 'o');
  };
  if (!IsMaskLetter(0) || !IsMaskLetter(1))
    return 0;
  return IsMaskLetter(2) && IsMaskLetter(3) ? 4 : 2;
}

Optional<OperandModifier> llvm::KGPU::Asm::findOperandModifier(StringRef Text,
                                                               size_t &Length) {
  for (size_t I = 0; I < std::size(OperandModifierWords); ++I) {
    const StringRef Word = OperandModifierWords[I];
    const bool IsMask = OperandModifier(I) == OperandModifier::Mask;
    Length = IsMask ? getMaskLength(Text) : Word.size();
    if (IsMask ? Length != 0 : Text.startswith_insensitive(Word))
      return OperandModifier(I);
  }
  return None;
}

Optional<AsmRegisterType> llvm::KGPU::Asm::findRegister(StringRef Word,
                                                        StringRef &Number) {
  const StringRef File = Word.rtrim("0123456789");
  // Reserved for labels like "L1".
  if (Word.startswith("L"))
    return None;
  const auto *Found = find_if(AsmRegisterTypeWords, [&](StringRef Type) {
    return File.equals_insensitive(Type);
  });
  if (Found == std::end(AsmRegisterTypeWords))
    return None;
  Number = Word.drop_front(File.size());
  return AsmRegisterType(Found - AsmRegisterTypeWords);
}
