//===- LinkRequest.cpp - Link modules to a program or library -------------===//

#include "Chip/DataLayout.h"
#include "Chip/TargetFeatures.h"
#include "Chip/TargetTriple.h"
#include "Driver/Bitcode.h"
#include "IR/Intrinsics/KGPUAnnotator.h"
#include "Interface/BasicCompilation.h"
#include "Interface/StoredLayout.h"
#include "Program/ProgramBuilder.h"
#include "Support/WriteFile.h"
#include "llvm/IR/Module.h"

using namespace clang;
using namespace llvm;

static const _cl_compiler_object *getObject(const _cl_compiler_handle *Input) {
  return Input ? Input->object.get() : nullptr;
}

/// Returns the module of \p Input, or null with the reason in the log.
std::unique_ptr<Module>
BasicCompilation::readInput(const _cl_compiler_handle *Input) {
  const _cl_compiler_object *Object = getObject(Input);
  if (!Object || !Object->bitcode) {
    Log << "Not a compiled program or library\n";
    return nullptr;
  }
  auto M = readBitcode({Object->bitcode.get(), Object->bitcode_size},
                       *Instance.Context);
  if (M)
    return std::move(*M);
  Log << toString(M.takeError()) << '\n';
  return nullptr;
}

/// Returns the features of the chip in \p Triple, or null if it is unknown.
static const KGPUTargetFeatures *findFeatures(StringRef Triple) {
  const StringRef Name = Triple.take_until([](char C) { return C == '-'; });
  for (const E_KGPU_ASICCHIPID Chip : getKnownChips())
    if (KGPUChipID::chipID2ChipIdString(Chip, Name.endswith("_64")) == Name) {
      initializeTargetFeaturesOnce(Chip);
      return &getTargetFeatures();
    }
  return nullptr;
}

/// Most modules work on every chip. Pipes, 64-bit atomics and queues are
/// compiled for the features of one.
static void warnOfOtherChip(StringRef From, E_KGPU_ASICCHIPID Target,
                            raw_ostream &Log) {
  const KGPUTargetFeatures *OfSource = findFeatures(From);
  initializeTargetFeaturesOnce(Target);
  const KGPUTargetFeatures &Now = getTargetFeatures();
  if (OfSource && (!equal(OfSource->Flags, Now.Flags) ||
                   !equal(OfSource->Values, Now.Values)))
    Log << "warning: what was compiled for "
        << KGPUChipID::chipID2ChipIdString(OfSource->Chip, false)
        << " may not work on " << KGPUChipID::chipID2ChipIdString(Target, false)
        << '\n';
}

/// Returns false, with the reason in the log, if \p M has other pointer sizes
/// than this link.
bool BasicCompilation::adoptInput(Module &M) {
  const char *Layout =
      getKGPUDataLayout(is64BitDevice(Data.TargetAttributes),
                        is64BitApplication(Data.TargetAttributes));
  if (!adoptDataLayout(M, Layout)) {
    Log << "Compiled for other pointer sizes\n";
    return false;
  }
  if (M.getTargetTriple() != Instance.Options.Triple)
    warnOfOtherChip(M.getTargetTriple(), Data.Target, Log);
  M.setTargetTriple(Instance.Options.Triple);
  return true;
}

bool BasicCompilation::linkFurtherInputs(Module &M) {
  for (uint32_t I = 1; I != Data.NumInputs; ++I) {
    std::unique_ptr<Module> Input = readInput(Data.Inputs[I]);
    if (!Input || !adoptInput(*Input) ||
        !Instance.PreLinkTimeOptimize(*Input) ||
        !Instance.Link(M, std::move(Input)))
      return false;
  }
  return true;
}

/// The files to which a link writes its module for developers, next to the
/// source file that the options name.
struct BasicCompilation::DumpFiles {
  std::string Bitcode; ///< empty for no file
  std::string Text;

  DumpFiles(StringRef SourceFile, bool InterpretObject) {
    auto [Stem, Extension] = SourceFile.rsplit('.');
    Text = (Stem + ".ll").str();
    if (!Extension.startswith("bc"))
      Bitcode = (Stem + ".bc").str();
    else if (!InterpretObject) // the source file is bitcode: don't overwrite it
      Bitcode = (Stem + "_BC.bc").str();
  }
};

static bool writeDump(const std::string &Name, const char *Kind,
                      StringRef Contents, raw_ostream &Log) {
  if (!writeFile(Name, Contents))
    return true;
  Log << Kind << " file '" << Name
      << "' for writing (read-only file already present?)\n";
  return false;
}

/// Generates the program of \p M.
HandlePtr BasicCompilation::generateProgram(Module &M) {
  std::string IRText;
  raw_string_ostream IRStream(IRText);
  const std::string &SourceFile = Instance.Options.SourceFileName;
  if (!SourceFile.empty())
    M.print(IRStream, &getIRAnnotator());
  Instance.MinLinkCLRuntime(M);
  if (!SourceFile.empty()) {
    DumpFiles Files(SourceFile, Instance.Options.BackEnd[OPT_INTERPRET_OBJECT]);
    writeBitcode(M, Bitcode);
    if (Files.Bitcode.empty() ||
        writeDump(Files.Bitcode, "Failed to open BC output",
                  {Bitcode.data(), Bitcode.size()}, Log))
      writeDump(Files.Text, "Fail to open LL", IRText, Log);
  }

  char *Object = nullptr;
  unsigned Size = 0;
  clanglib::CompileStatus Status = Instance.Codegen(M, Object, Size);
  if (Status != clanglib::Success)
    return makeHandle(generateErrorMetadata(Status, Log.str()));
  if (!Object)
    return makeRefusal(
        "The module is valid; -verify-bc-only makes no program\n");
  return makeHandle(ProgramPtr(generateExecutableFromBinary(
      Object, Size, Log.str(), Data.Target, Data.TargetAttributes,
      /*Copy=*/false, /*PrintfMetadata=*/nullptr)));
}

/// Returns the module of the only input if the instance still has it. Has to be
/// called before the options are set, since the request continues in the
/// context of the module.
std::unique_ptr<Module> BasicCompilation::takeKeptInput() {
  const _cl_compiler_object *Object =
      Data.NumInputs == 1 ? getObject(Data.Inputs[0]) : nullptr;
  if (!Object)
    return nullptr;
  std::unique_ptr<Module> M =
      Instance.Kept.take(Object->module_number, Instance.Context);
  setOurGlobalContext(Instance.Context.get());
  return M;
}

HandlePtr BasicCompilation::link() {
  NamedOptions.take();
  if (Data.NumInputs && !Data.Inputs)
    return makeRefusal("A link request has a number of inputs, but no array\n");
  std::unique_ptr<Module> First = takeKeptInput();
  auto [UserOptions, NamedOptionsText] =
      StringRef(Data.Options).split(" -llvm ");
  if ((!NamedOptionsText.empty() && !NamedOptions.set(NamedOptionsText, Log)) ||
      !Instance.setOptions(Data.Target, Data.TargetAttributes, UserOptions,
                           /*IsLink=*/true, Log))
    return makeHandle(CL_COMPILER_HANDLE_COMPILED,
                      generateErrorObject(clanglib::OptionFailure, Log.str()));

  if (!Data.NumInputs)
    return makeRefusal("Nothing to link\n");
  if (!First)
    First = readInput(Data.Inputs[0]);
  if (!First || !adoptInput(*First))
    return makeRefusal(Log.str());
  Module &M = Instance.Objects.own(std::move(First));
  const bool IsLibrary = Instance.Options.CreateLibrary;
  if (!Instance.PreLinkTimeOptimize(M) || !linkFurtherInputs(M) ||
      (!IsLibrary && !Instance.resolveSymbols(M)) ||
      // Recursion may go through several inputs, also through functions that an
      // input declares with other types.
      (Data.NumInputs != 1 && Instance.diagnoseRecursion(M)))
    return IsLibrary ? makeHandle(CL_COMPILER_HANDLE_LIBRARY,
                                  generateErrorObject(clanglib::LinkFailure,
                                                      Log.str()))
                     : makeHandle(generateErrorMetadata(clanglib::LinkFailure,
                                                        Log.str()));
  if (!IsLibrary) {
    Instance.PostLinkTimeOptimize(M);
    return generateProgram(M);
  }
  writeBitcode(M, Bitcode);
  auto Object = generateObjectFromBinary({Bitcode.data(), Bitcode.size()});
  Object->setBuildLog(Log.str().empty() ? "Pass" : Log.str());
  return makeHandle(CL_COMPILER_HANDLE_LIBRARY, std::move(Object));
}
