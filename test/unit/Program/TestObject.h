//===- TestObject.h - Build program objects for tests -----------*- C++ -*-===//

#ifndef KCLC_TEST_UNIT_PROGRAM_TESTOBJECT_H
#define KCLC_TEST_UNIT_PROGRAM_TESTOBJECT_H

#include "Formats/ObjectFormat.h"
#include "llvm/ADT/StringRef.h"
#include <array>
#include <string>

template <typename T> std::string bytesOf(const T &Record) {
  return std::string(reinterpret_cast<const char *>(&Record), sizeof(T));
}

inline std::string words(std::initializer_list<uint32_t> Values) {
  std::string Bytes;
  for (uint32_t Value : Values)
    Bytes += bytesOf(KGPUObj::u32(Value));
  return Bytes;
}

struct TestArgument : KGPUObjKernelArgSymbol {
  std::string Name, TypeName;

  TestArgument(std::string Name, std::string TypeName, KGPUArgDataType Type)
      : KGPUObjKernelArgSymbol(), Name(Name), TypeName(TypeName) {
    DataType = uint32_t(Type);
    Precision = 1;
  }
  std::string bytes() {
    ArgNameLen = Name.size();
    ArgTypeNameLen = TypeName.size();
    Size =
        (sizeof(KGPUObjKernelArgSymbol) + Name.size() + TypeName.size() + 3) &
        ~size_t(3);
    std::string Bytes =
        bytesOf(static_cast<KGPUObjKernelArgSymbol &>(*this)) + Name + TypeName;
    Bytes.resize(Size);
    return Bytes;
  }
};

struct TestKernel : KGPUObjKernelSymbol {
  std::string Name;
  std::vector<TestArgument> Args;
  std::vector<std::array<uint32_t, 2>> Samplers;

  explicit TestKernel(std::string Name) : KGPUObjKernelSymbol(), Name(Name) {}
  std::string bytes() {
    std::string Tail = Name;
    Tail.resize((Name.size() + 3) & ~size_t(3));
    KernelNameLen = Name.size();
    SamplerLiteralListOffset = sizeof(KGPUObjKernelSymbol) + Tail.size();
    NumSamplerLits = Samplers.size();
    for (auto &Sampler : Samplers)
      Tail += words({Sampler[0], Sampler[1]});
    ArgListoffset = sizeof(KGPUObjKernelSymbol) + Tail.size();
    NumOfArgs = Args.size();
    for (TestArgument &Arg : Args)
      Tail += Arg.bytes();
    Size = sizeof(KGPUObjKernelSymbol) + Tail.size();
    return bytesOf(static_cast<KGPUObjKernelSymbol &>(*this)) + Tail;
  }
};

struct TestObject {
  KGPUObjHeader Header = {};
  KGPUObjCLProg Program = {};
  KGPUShaderMetaData MetaData = {};
  std::vector<TestKernel> Kernels;
  struct Section {
    std::string Bytes;
    uint32_t Count = 1;
  };
  std::array<Section, SECT_COUNT> Sections;

  TestObject() {
    Header.FormatVersion = 40;
    Header.VersionIncrement = 6;
    Header.ProgramKind = uint32_t(KGPUProgramKind::OpenCL);
    Header.Architecture = 4;
    Header.Flags = KGPUObjHeader::Device64Bit | KGPUObjHeader::App64Bit;
    Header.SectionTableOffset = sizeof(KGPUObjHeader);
    Header.SectionCount = SECT_COUNT;
    Sections[SECT_HW_CODE].Bytes = std::string(64, 'c');
    Sections[SECT_COMPUTE_UGPR].Bytes = words({5, 207, 192, 204});
    for (Section &S : Sections)
      S.Count = 0;
  }

  std::string bytes() {
    Program.NumKernels = Kernels.size();
    std::string Records;
    for (TestKernel &Kernel : Kernels)
      Records += Kernel.bytes();
    Sections[SECT_METADATA].Bytes = bytesOf(MetaData);
    Sections[SECT_CL_PROGRAM].Bytes = bytesOf(Program) + Records;

    std::string Table, Data;
    for (unsigned I = 0; I < Header.SectionCount; ++I) {
      const uint32_t Offset = sizeof(KGPUObjHeader) +
                              Header.SectionCount * sizeof(KGPUSectTable) +
                              Data.size();
      Table += words({I, Offset, uint32_t(Sections[I].Bytes.size()),
                      Sections[I].Count, 0});
      Data += Sections[I].Bytes;
    }
    return bytesOf(Header) + Table + Data;
  }
};

#endif // KCLC_TEST_UNIT_PROGRAM_TESTOBJECT_H
