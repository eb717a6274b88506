//===- SourceLocations.cpp - Source locations for later stages ------------===//

#include "FrontEnd/Diagnostics/SourceLocations.h"
#include "IR/Metadata/AssemblyLocations.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/Stmt.h"
#include "clang/Basic/SourceManager.h"

using namespace clang;

std::string clang::getLocationText(SourceLocation Loc,
                                   const SourceManager &Sources) {
  const PresumedLoc Known = Sources.getPresumedLoc(Sources.getFileLoc(Loc));
  return Known.isValid() ? (llvm::Twine(Known.getFilename()) + ":" +
                            llvm::Twine(Known.getLine()) + ":" +
                            llvm::Twine(Known.getColumn()))
                               .str()
                         : "";
}

/// Returns the location of each statement in \p Literal. Clang only has those
/// of lines, but many texts separate statements by semicolons, or have the tab
/// of a line in the string before it.
static std::vector<std::string>
getStatementLocations(const StringLiteral &Literal, const ASTContext &Context) {
  const StringRef Text = Literal.getString();
  const SourceManager &Sources = Context.getSourceManager();
  std::vector<std::string> Locations;
  unsigned Token = 0, TokenStart = 0; // Where the search continues.
  size_t Start = 0;
  do {
    const size_t First =
        std::min(Text.find_first_not_of(" \t", Start), Text.size());
    Locations.push_back(getLocationText(
        Literal.getLocationOfByte(First, Sources, Context.getLangOpts(),
                                  Context.getTargetInfo(), &Token, &TokenStart),
        Sources));
    Start = Text.find_first_of(";\n", Start) + 1; // 0 after the last one.
  } while (Start);
  return Locations;
}

void clang::addAssemblyLocations(llvm::ArrayRef<const GCCAsmStmt *> Assembly,
                                 const ASTContext &Context, llvm::Module &M) {
  llvm::DenseMap<uint64_t, const StringLiteral *> Literals;
  for (const GCCAsmStmt *Statement : Assembly) {
    const StringLiteral *Text = Statement->getAsmString();
    Literals[Text->getBeginLoc().getRawEncoding()] = Text;
  }
  llvm::KGPU::replaceAssemblyLocations(M, [&](uint64_t Begin) {
    const StringLiteral *Text = Literals.lookup(Begin);
    return Text ? getStatementLocations(*Text, Context)
                : std::vector<std::string>();
  });
}
