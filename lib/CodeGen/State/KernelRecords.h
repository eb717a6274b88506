//===- KernelRecords.h - Kernel attributes and parameters -------*- C++ -*-===//
//
// What the program's metadata says about each kernel and its arguments. The
// selector fills the records while it lowers a kernel's prologue; the program
// object is written from them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_KERNELRECORDS_H
#define KCLC_CODEGEN_STATE_KERNELRECORDS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/StringMap.h"
#include <array>
#include <string>
#include <vector>

namespace llvm {
class Argument;
class Function;
class MachineFunction;
class Module;

namespace KGPU {

/// Encoded by the front end; 0 is no hint.
using OPENCL_Kernel_Vec_Type_Hint_Types = uint32_t;

enum ArgPassTypes : uint32_t {
  PassByValue = 0,
  PassByReference = 1,
  PassByValueAndReference = 2 ///< Constant data that sits in registers too.
};

/// One argument or return value of a function.
struct ParmVal {
  enum : uint32_t {
    Stack = 0,
    Ordinary = 1,
    Image = 2,
    ConstantData = 2, ///< Promoted to constant registers.
    Sampler = 3
  };

  uint32_t Kind = Ordinary;
  /// First register of an ordinary argument, its offset on the stack, or the
  /// resource slot of the others.
  uint32_t Location = 0;
  /// A constant component for images and samplers of kernels that take part in
  /// device-side enqueue.
  uint32_t SecondRegister = 0;
  int32_t NumComponents = 0;
  ArgPassTypes PassType = PassByValue;
  int32_t TensorRegister = -1;
  std::string Name;
};

class KernelRecords {
public:
  using WorkGroupSize = std::array<uint32_t, 3>;

  unsigned get_total_local_size(StringRef Kernel) const {
    return TotalLocalSize.lookup(Kernel);
  }
  /// Adds to what others have stated: everyone states their own share.
  void set_total_local_size(StringRef Kernel, unsigned Size) {
    TotalLocalSize[Kernel] += Size;
  }

  // The first value that is stated for a function stays.
  void set_reqd_work_group_size(const MachineFunction &MF, unsigned X,
                                unsigned Y, unsigned Z) {
    RequiredSize.try_emplace(&MF, WorkGroupSize{X, Y, Z});
  }
  WorkGroupSize get_reqd_work_group_size(const MachineFunction &MF) const {
    return RequiredSize.lookup(&MF);
  }
  void set_work_group_size_hint(const MachineFunction &MF, unsigned X,
                                unsigned Y, unsigned Z) {
    SizeHint.try_emplace(&MF, WorkGroupSize{X, Y, Z});
  }
  WorkGroupSize get_work_group_size_hint(const MachineFunction &MF) const {
    return SizeHint.lookup(&MF);
  }
  void set_vec_type_hint(const MachineFunction &MF,
                         OPENCL_Kernel_Vec_Type_Hint_Types Hint) {
    VecTypeHint.try_emplace(&MF, Hint);
  }
  OPENCL_Kernel_Vec_Type_Hint_Types
  get_vec_type_hint(const MachineFunction &MF) const {
    return VecTypeHint.lookup(&MF);
  }

  void addSubgroupUniformSlot(const Argument &Arg, unsigned Slot) {
    SubgroupUniformSlots[&Arg] = Slot;
  }
  /// All ones: none.
  unsigned getSubgroupUniformSlot(const Argument &Arg) const {
    auto It = SubgroupUniformSlots.find(&Arg);
    return It == SubgroupUniformSlots.end() ? ~0u : It->second;
  }

  /// What selection asks about all functions for each one of them, of which
  /// there can be thousands.
  struct Overview {
    /// How many arguments the kernels before this one have together.
    DenseMap<const Function *, unsigned> FirstArgSerials;
    bool UsesPrintf = false;
  };
  const Overview &getOverview(const Module &M);

  /// Announces \p Count parameters; addParm() appends them.
  void initFuncParmMap(const MachineFunction &MF, int Count);
  void addParm(ParmVal Parm, int NumComponents, ArgPassTypes PassType);
  /// False beyond the last parameter of the module; bound \p Index by
  /// getNoOfParms().
  bool getParm(const MachineFunction &MF, int Index, ParmVal &Out) const;
  int getNoOfParms(const MachineFunction &MF) const {
    return ParmRanges.lookup(&MF).Count;
  }

private:
  struct Range {
    unsigned First = 0;
    int Count = 0;
  };

  StringMap<unsigned> TotalLocalSize;
  DenseMap<const MachineFunction *, WorkGroupSize> RequiredSize, SizeHint;
  DenseMap<const MachineFunction *, OPENCL_Kernel_Vec_Type_Hint_Types>
      VecTypeHint;
  DenseMap<const Argument *, unsigned> SubgroupUniformSlots;
  Optional<Overview> KnownOverview;
  std::vector<ParmVal> Parms; ///< Of all functions, in order of selection.
  DenseMap<const MachineFunction *, Range> ParmRanges;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_KERNELRECORDS_H
