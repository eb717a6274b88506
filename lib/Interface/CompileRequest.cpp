//===- CompileRequest.cpp - Compile a source to a module ------------------===//

#include "Interface/BasicCompilation.h"
#include "Support/Recovery.h"

using namespace clang;
using namespace llvm;

/// Returns the name of the source for messages and for the module.
std::string BasicCompilation::chooseSourceName() {
  BuildOptions &Options = Instance.Options;
  StringRef Name = Options.SourceFileName;
  if (!Name.empty() && Name != "-") {
    if (!Name.contains('.'))
      return Name.str();
    if (Options.BackEnd[OPT_DEBUG_INFO])
      Options.CLSourcePath = Name.str();
    return (Name.rsplit('.').first + ".bc").str();
  }
  if (!Options.CLSourcePath.empty() && Options.CLSourcePath != "-")
    return Options.CLSourcePath;
  return Name == "-" ? "BC-<stdin>" : "BC-src-code";
}

/// Clang needs a terminating zero, which the text may lack.
static std::unique_ptr<MemoryBuffer> copySource(StringRef Text,
                                                StringRef Name) {
  std::unique_ptr<MemoryBuffer> Copy =
      MemoryBuffer::getMemBufferCopy(Text, Name);
  if (!Copy)
    sys::Exceptions::outOfMemory();
  return Copy;
}

HandlePtr BasicCompilation::compile() {
  NamedOptions.take();
  auto Fail = [&](clanglib::CompileStatus Status) {
    return makeHandle(CL_COMPILER_HANDLE_COMPILED,
                      generateErrorObject(Status, Log.str()));
  };
  if (!Instance.setOptions(Data.Target, Data.TargetAttributes, Data.Options,
                           /*IsLink=*/false, Log))
    return Fail(clanglib::OptionFailure);
  const std::string Warnings = Log.str();

  if (!Data.Source)
    return makeRefusal("No source text was given\n");
  const bool Sized = Data.SourceLang == CL_COMPILER_SOURCE_SIZED_TEXT;
  // Clang's source locations have 31 bits.
  if (Sized && Data.SourceLength > INT32_MAX)
    return makeRefusal("The source text is too long\n");
  for (uint32_t I = 0; I != Data.NumHeaders; ++I) {
    if (!Data.Headers || !Data.HeaderIncludeNames || !Data.Headers[I] ||
        !Data.HeaderIncludeNames[I])
      return makeRefusal("A header has no text or no name\n");
    Instance.Options.Headers.push_back(
        {Data.HeaderIncludeNames[I], Data.Headers[I]});
  }

  std::string SourceName = chooseSourceName();
  MemoryBuffer &Source = Instance.Objects.own(
      Sized ? copySource({Data.Source, std::max(Data.SourceLength, 1ul) - 1},
                         SourceName)
            : MemoryBuffer::getMemBuffer(Data.Source, SourceName));
  clanglib::CompileStatus Status =
      Instance.CompileCL(Source.getMemBufferRef(), Bitcode);
  if (Status != clanglib::Success)
    return Fail(Status);

  auto Object = generateObjectFromBinary({Bitcode.data(), Bitcode.size()});
  Object->module_number = Instance.Kept.getNumber();
  const std::string &Messages = Sized ? Log.str() : Warnings;
  Object->setBuildLog(Messages.empty() ? "Pass" : Messages);
  return makeHandle(CL_COMPILER_HANDLE_COMPILED, std::move(Object));
}

std::unique_ptr<CompilationModel>
clang::CreateBasicCompilation(const CompilationModelData &Data) {
  return std::make_unique<BasicCompilation>(Data);
}
