//===- Places.cpp ---------------------------------------------------------===//

#include "FrontEnd/Diagnostics/Places.h"
#include "IR/Metadata/AssemblyPlaces.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/Stmt.h"
#include "clang/Basic/SourceManager.h"

using namespace clang;

std::string clang::describePlace(SourceLocation Place,
                                 const SourceManager &Sources) {
  const PresumedLoc Known = Sources.getPresumedLoc(Sources.getFileLoc(Place));
  return Known.isValid() ? (llvm::Twine(Known.getFilename()) + ":" +
                            llvm::Twine(Known.getLine()) + ":" +
                            llvm::Twine(Known.getColumn()))
                               .str()
                         : "";
}

/// Clang knows where each line of the text begins. Many texts part their
/// statements by semicolons alone, or have the tab of a line in the one before.
static std::vector<std::string> describeParts(const StringLiteral &Literal,
                                              const ASTContext &Context) {
  const StringRef Text = Literal.getString();
  const SourceManager &Sources = Context.getSourceManager();
  std::vector<std::string> Places;
  unsigned Token = 0, TokenStart = 0; // the search goes on there
  size_t Start = 0;
  do {
    const size_t First =
        std::min(Text.find_first_not_of(" \t", Start), Text.size());
    Places.push_back(describePlace(
        Literal.getLocationOfByte(First, Sources, Context.getLangOpts(),
                                  Context.getTargetInfo(), &Token, &TokenStart),
        Sources));
    Start = Text.find_first_of(";\n", Start) + 1; // 0 behind the last one
  } while (Start);
  return Places;
}

void clang::describeAssembly(llvm::ArrayRef<const GCCAsmStmt *> Assembly,
                             const ASTContext &Context, llvm::Module &M) {
  llvm::DenseMap<uint64_t, const StringLiteral *> Literals;
  for (const GCCAsmStmt *Statement : Assembly) {
    const StringLiteral *Text = Statement->getAsmString();
    Literals[Text->getBeginLoc().getRawEncoding()] = Text;
  }
  llvm::KGPU::replaceAssemblyPlaces(M, [&](uint64_t Begin) {
    const StringLiteral *Text = Literals.lookup(Begin);
    return Text ? describeParts(*Text, Context) : std::vector<std::string>();
  });
}
