//===- StoredHandleFuzzer.cpp - Any bytes as a stored handle --------------===//
//
// Does with the bytes what a runtime does with a file of its cache. The tests
// call it on damaged handles. To search for more, build it with libFuzzer:
//
//   clang++-14 -fsanitize=fuzzer,address -std=c++17 -Iinclude \
//     test/unit/Interface/StoredHandleFuzzer.cpp -Lbuild -lkclc
//
//===----------------------------------------------------------------------===//

#include "Compiler.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *Data, size_t Size) {
  static Compiler C;
  std::string Bytes(reinterpret_cast<const char *>(Data), Size);
  cl_compiler_validate_precompiled_binary_obj_format_version(
      Bytes.data(), Bytes.size(), Chip, CL_COMPILER_TARGET_32);
  Handle Loaded = load(Bytes);
  logOf(Loaded);
  store(Loaded);
  if (auto *Program = cl_compiler_handle_to_executable(Loaded.get()))
    cl_compiler_free_assembly(cl_compiler_disassemble(Program));
  else
    C.link({&Loaded}, "-create-library");

  constexpr size_t ObjectStart = 16;
  if (Size <= ObjectStart)
    return 0;
  const std::string Object = Bytes.substr(ObjectStart);
  std::unique_ptr<char[]> Copy(new char[Object.size()]);
  std::memcpy(Copy.get(), Object.data(), Object.size());
  char *DebugInfo = nullptr;
  unsigned long Length;
  cl_compiler_repackage_binary(Copy.get(), Object.size(), &DebugInfo, &Length);
  cl_compiler_program_free_binary(DebugInfo);
  return 0;
}
