//===- ArgumentWidths.cpp - Vectors that a call may be given --------------===//

#include "FrontEnd/Language/ArgumentWidths.h"
#include "FrontEnd/Language/BuiltinTable.h"
#include "clang/AST/ASTContext.h"
#include "clang/Lex/Preprocessor.h"
#include "clang/Sema/Lookup.h"
#include "clang/Sema/Sema.h"

using namespace clang;

namespace {

/// Each function is false where anything is possible.
class WidthFinder {
public:
  explicit WidthFinder(Sema &S) : S(S), PP(S.getPreprocessor()) {
    Found.add(1); // numbers
  }

  bool seeCall(SourceLocation Name);
  VectorWidths Found;

private:
  /// Of macros and structures.
  static constexpr unsigned DeepestNesting = 4;

  bool see(const Token &T, unsigned Depth);
  bool seeMacro(const MacroInfo &Macro, unsigned Depth);
  bool seeName(IdentifierInfo &Name);
  bool seeDeclaration(const NamedDecl &D);
  bool seeType(QualType Type, unsigned Depth = 0);
  void seeElements(StringRef Member);
  void seeResults(const BuiltinFamily &Family);

  Sema &S;
  Preprocessor &PP;
  bool IsMember = false; ///< the next name
};

} // namespace

bool WidthFinder::seeType(QualType Type, unsigned Depth) {
  const clang::Type *T = Type.getCanonicalType().getTypePtr();
  if (const auto *Array = dyn_cast<ArrayType>(T))
    return seeType(Array->getElementType(), Depth);
  if (const auto *Function = dyn_cast<FunctionType>(T))
    return seeType(Function->getReturnType(), Depth);
  if (T->isAnyPointerType() || T->isBlockPointerType())
    return seeType(T->getPointeeType(), Depth);
  if (const RecordDecl *Record = T->getAsRecordDecl())
    return Depth != DeepestNesting &&
           llvm::all_of(Record->fields(), [&](const FieldDecl *Field) {
             return seeType(Field->getType(), Depth + 1);
           });
  const auto *Vector = dyn_cast<VectorType>(T);
  if (!Vector)
    return !isa<AtomicType>(T);
  if (Vector->getNumElements() > VectorWidths::Most)
    return false;
  Found.add(Vector->getNumElements());
  return true;
}

/// The elements of a vector that \p Member may name: xyz, s01, hi.
void WidthFinder::seeElements(StringRef Member) {
  if (Member == "hi" || Member == "lo" || Member == "even" || Member == "odd")
    for (const unsigned Half : {1, 2, 4, 8, 16, 32})
      Found.add(Half);
  else if (Member.size() <= 16)
    Found.add(Member.size());
  if (Member.startswith_insensitive("s") && Member.size() > 1 &&
      Member.size() <= 17)
    Found.add(Member.size() - 1);
}

/// Those of the first argument's size are seen there, unless the function takes
/// vectors alone, which it makes of a scalar, too.
void WidthFinder::seeResults(const BuiltinFamily &Family) {
  const auto HasFirst = [](const BuiltinFunction &F, unsigned Width) {
    return F.NumParams && F.getParamType(0).Width == Width;
  };
  const auto Functions = Family.getFunctions(/*Is64Bit=*/false);
  for (const BuiltinFunction &F : Functions) {
    const unsigned Width = F.getResultType().Width;
    if (!HasFirst(F, Width) || !HasFirst(Functions.front(), 1))
      Found.add(Width);
  }
}

bool WidthFinder::seeDeclaration(const NamedDecl &D) {
  if (const auto *Value = dyn_cast<ValueDecl>(&D))
    return seeType(Value->getType());
  const auto *Type = dyn_cast<TypeDecl>(&D);
  return Type && seeType(S.Context.getTypeDeclType(Type));
}

bool WidthFinder::seeName(IdentifierInfo &Name) {
  if (Name.getBuiltinID()) // some give vectors of any size
    return false;
  const auto Declared =
      llvm::make_range(S.IdResolver.begin(&Name), S.IdResolver.end());
  if (Declared.begin() == Declared.end()) {
    if (const BuiltinFamily *Family = findBuiltinFamily(Name.getName())) {
      seeResults(*Family);
      return Family->Count;
    }
    LookupResult Known(S, &Name, SourceLocation(), Sema::LookupOrdinaryName);
    Known.suppressDiagnostics();
    return S.LookupName(Known, S.TUScope) &&
           seeDeclaration(*Known.getRepresentativeDecl());
  }
  return llvm::all_of(Declared,
                      [&](const NamedDecl *D) { return seeDeclaration(*D); });
}

bool WidthFinder::seeMacro(const MacroInfo &Macro, unsigned Depth) {
  return Depth != DeepestNesting &&
         llvm::all_of(Macro.tokens(), [&](const Token &T) {
           const IdentifierInfo *Name = T.getIdentifierInfo();
           return (Name && Macro.getParameterNum(Name) >= 0) ||
                  see(T, Depth + 1);
         });
}

bool WidthFinder::see(const Token &T, unsigned Depth) {
  const bool WasMember =
      std::exchange(IsMember, T.isOneOf(tok::period, tok::arrow));
  // Statements, directives and new types.
  if (T.isOneOf(tok::l_brace, tok::hash, tok::hashhash, tok::kw___attribute,
                tok::eof))
    return false;
  IdentifierInfo *Name = T.getIdentifierInfo();
  if (!Name)
    return true;
  if (const MacroInfo *Macro = PP.getMacroInfo(Name))
    return seeMacro(*Macro, Depth);
  if (WasMember)
    seeElements(Name->getName());
  return WasMember || T.isNot(tok::identifier) || seeName(*Name);
}

bool WidthFinder::seeCall(SourceLocation Name) {
  if (!Name.isFileID())
    return false;
  const SourceManager &Sources = S.getSourceManager();
  const auto [File, Offset] = Sources.getDecomposedLoc(Name);
  const StringRef Text = Sources.getBufferData(File);
  Lexer Words(Sources.getLocForStartOfFile(File), S.getLangOpts(), Text.begin(),
              Text.begin() + Offset, Text.end());
  Token Word;
  Words.LexFromRawLexer(Word);
  Words.LexFromRawLexer(Word);
  for (unsigned Open = Word.is(tok::l_paren); Open;) {
    Words.LexFromRawLexer(Word);
    if (Word.is(tok::raw_identifier))
      PP.LookUpIdentifierInfo(Word);
    Open += Word.is(tok::l_paren);
    Open -= Word.is(tok::r_paren);
    if (!see(Word, 0))
      return false;
    if (!Open)
      return true;
  }
  return false;
}

VectorWidths clang::findArgumentWidths(Sema &S, SourceLocation Name) {
  WidthFinder Finder(S);
  return Finder.seeCall(Name) ? Finder.Found : VectorWidths::all();
}
