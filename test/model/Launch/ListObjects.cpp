//===- ListObjects.cpp - Print hashes of all test programs ----------------===//
//
//   list-objects TESTS [OPTIONS]
//
// Compiles the kernels in TESTS/kernels and the shaders in TESTS/lit/Shaders,
// for a chip of each generation, with 32-bit and 64-bit pointers. Prints a line
// for each program object with its size and a hash, or the error message. Equal
// lists before and after a change show that the compiler generates the same
// code; so do equal lists from two hosts.
//
//===----------------------------------------------------------------------===//

#include "KernelBuild.h"
#include "Shader.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/FormatVariadic.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Parallel.h"
#include "llvm/Support/Path.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Support/xxhash.h"

using namespace llvm;
using namespace model;

namespace {
struct TestProgram {
  std::string Name;
  /// Returns an error message, or an empty string.
  std::function<std::string(uint32_t Chip, bool Wide, std::string &Object)>
      Compile;
};
} // namespace

static const ExitOnError Check("list-objects: ");

static std::string read(const std::string &File) {
  return Check(errorOrToExpected(MemoryBuffer::getFile(File)))
      ->getBuffer()
      .str();
}

/// Finds the files in \p Folder with this extension, recursively. Sorts them by
/// name.
static std::vector<std::string> findFiles(const std::string &Folder,
                                          StringRef Ending) {
  std::vector<std::string> Files;
  std::error_code Error;
  for (sys::fs::recursive_directory_iterator File(Folder, Error), End;
       !Error && File != End; File.increment(Error))
    if (StringRef(File->path()).endswith(Ending))
      Files.push_back(File->path());
  Check(errorCodeToError(Error));
  llvm::sort(Files);
  return Files;
}

static std::string compileKernel(const std::string &Folder, const KernelCase &K,
                                 const KernelBuild &Build,
                                 std::string &Object) {
  Handle Executable;
  std::string Problem = Build.run(Folder, K, Executable);
  if (!Problem.empty())
    return Problem;
  char *Bytes;
  unsigned long Size;
  cl_compiler_handle_create_binary(Executable.get(), &Bytes, &Size);
  Object.assign(Bytes, Size);
  cl_compiler_program_free_binary(Bytes);
  return "";
}

static void addKernels(const std::string &Folder, const std::string &Options,
                       std::vector<TestProgram> &Programs) {
  for (const KernelCase &K : Check(readKernelFolder(Folder)))
    Programs.push_back(
        {K.File, [=](uint32_t Chip, bool Wide, std::string &Object) {
           KernelBuild Build{cl_compiler_target(Chip)};
           if (Wide)
             Build.Attributes = CL_COMPILER_TARGET_64;
           Build.Options = Options;
           return compileKernel(Folder, K, Build, Object);
         }});
}

/// Most shaders need the declarations of pixel.ll or compute.ll in the folder
/// \p Heads.
static void addShader(const std::string &File, const std::string &Heads,
                      std::vector<TestProgram> &Programs) {
  std::string Text = read(File);
  const bool IsWhole = StringRef(Text).contains("target datalayout");
  const bool IsPixel = StringRef(Text).contains("pixel");
  if (!IsWhole)
    Text = read(Heads + (IsPixel ? "/pixel.ll" : "/compute.ll")) + Text;
  Programs.push_back({sys::path::filename(File).str(),
                      [Text](uint32_t Chip, bool Wide, std::string &Object) {
                        return Shader::compile(
                            Wide ? Shader::widen(Text) : Text, Chip, Object);
                      }});
}

static std::string describe(const TestProgram &P) {
  std::string Text, Object;
  raw_string_ostream Lines(Text);
  for (const uint32_t Chip : {0x06010000, 0x07020000, 0x44021400})
    for (const bool Wide : {false, true}) {
      const std::string Problem = P.Compile(Chip, Wide, Object);
      Lines << formatv("{0} {1:x} {2}: ", P.Name, Chip, Wide ? 64 : 32);
      if (Problem.empty())
        Lines << formatv("{0} bytes, {1:x}\n", Object.size(), xxHash64(Object));
      else
        Lines << StringRef(Problem).split('\n').first << "\n";
    }
  return Lines.str();
}

int main(int Count, char **Arguments) {
  if (Count != 2 && Count != 3) {
    errs() << "usage: list-objects TESTS [OPTIONS OF KERNELS]\n";
    return 2;
  }
  const std::string Tests = Arguments[1];
  std::vector<TestProgram> Programs;
  for (const std::string &Index : findFiles(Tests + "/kernels", "index.json"))
    addKernels(sys::path::parent_path(Index).str(),
               Count == 3 ? Arguments[2] : "", Programs);
  const std::string Shaders = Tests + "/lit/Shaders";
  for (const std::string &File : findFiles(Shaders, ".ll"))
    if (!StringRef(File).contains("/Inputs/"))
      addShader(File, Shaders + "/Inputs", Programs);

  std::vector<std::string> Lines(Programs.size());
  parallelForEachN(0, Programs.size(),
                   [&](size_t N) { Lines[N] = describe(Programs[N]); });
  for (const std::string &Text : Lines)
    outs() << Text;
}
