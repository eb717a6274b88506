//===- Compiler.h - The exported functions for tests ----------------------===//

#ifndef KCLC_TEST_COMPILER_H
#define KCLC_TEST_COMPILER_H

#include "kclc/cl_compiler.h"
#include <cstring>
#include <functional>
#include <memory>
#include <pthread.h>
#include <string>
#include <vector>

struct FreeHandle {
  void operator()(_cl_compiler_handle *H) const { cl_compiler_free_handle(H); }
};
using Handle = std::unique_ptr<_cl_compiler_handle, FreeHandle>;

inline constexpr auto Chip = cl_compiler_target(0x07020000);
inline constexpr const char *Kernel =
    "kernel void k(global int *p) { p[get_global_id(0)] = N; }";

class Compiler {
public:
  Compiler() : Instance(cl_compiler_create_llvm_instance()) {}
  ~Compiler() { cl_compiler_destroy_llvm_instance(Instance); }
  Compiler(const Compiler &) = delete;

  Handle compile(const char *Source, const char *Options = "-DN=1",
                 cl_compiler_target Target = Chip, uint32_t Attributes = 0) {
    return Handle(cl_compiler_compile_source(
        Instance, Target, Attributes, Options, 0, nullptr, nullptr, Source,
        Source ? std::strlen(Source) + 1 : 0, CL_COMPILER_SOURCE_SIZED_TEXT,
        nullptr));
  }

  Handle link(const std::vector<const Handle *> &Inputs, const char *Options,
              cl_compiler_target Target = Chip, uint32_t Attributes = 0) {
    std::vector<_cl_compiler_handle *> Handles;
    for (const Handle *H : Inputs)
      Handles.push_back(H->get());
    return Handle(cl_compiler_link_program(
        Instance, Target, Attributes, Options, Handles.size(), Handles.data()));
  }

  _cl_compiler_llvm_instance *const Instance;
};

inline std::string logOf(const Handle &H) {
  const char *Log = cl_compiler_get_build_log(H.get());
  return Log ? Log : "";
}

inline std::string store(const Handle &H) {
  char *Bytes = nullptr;
  unsigned long Size = 0;
  cl_compiler_handle_create_binary(H.get(), &Bytes, &Size);
  std::string Result(Size ? Bytes : "", Size);
  cl_compiler_program_free_binary(Bytes);
  return Result;
}

inline Handle load(const std::string &Bytes, cl_compiler_target Target = Chip) {
  // At the end of an exact allocation, where a checker sees a read behind it.
  std::unique_ptr<char[]> Copy(new char[Bytes.size()]);
  std::memcpy(Copy.get(), Bytes.data(), Bytes.size());
  return Handle(
      cl_compiler_handle_from_binary(Copy.get(), Bytes.size(), Target, 0));
}

/// With a stack as small as that of an application's worker. False if there is
/// no such thread.
inline bool runOnSmallThread(std::function<void()> Work) {
  pthread_attr_t Attributes;
  pthread_attr_init(&Attributes);
  pthread_attr_setstacksize(&Attributes, 128 << 10);
  const auto Run = [](void *Given) -> void * {
    (*static_cast<std::function<void()> *>(Given))();
    return nullptr;
  };
  pthread_t Thread;
  const bool HasStarted = !pthread_create(&Thread, &Attributes, Run, &Work);
  pthread_attr_destroy(&Attributes);
  return HasStarted && !pthread_join(Thread, nullptr);
}

#endif // KCLC_TEST_COMPILER_H
