//===- KernelRecords.h - Kernel attributes and parameters -------*- C++ -*-===//
//
// Records the attributes and parameters of each function, for the program
// object and later passes: the required work-group size, hints, the size of
// local memory, and the registers, stack offset or slot of each parameter.
// Instruction selection records the parameters when it lowers the function's
// arguments, and the work-group size and hints from calls of intrinsics that
// the front end has inserted. The size of local memory comes from
// LocalAddrAlloc and from register allocation, which may spill to it.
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

/// The type, as the front end encodes it; 0 for no hint.
using OPENCL_Kernel_Vec_Type_Hint_Types = uint32_t;

enum ArgPassTypes : uint32_t {
  PassByValue = 0,
  PassByReference = 1,
  PassByValueAndReference = 2 ///< Address of data that is in registers, too.
};

/// An argument or return value of a function.
struct ParmVal {
  enum : uint32_t {
    Stack = 0,
    Ordinary = 1,
    Image = 2,
    ConstantData = 2, ///< Its data is promoted to constant registers.
    Sampler = 3
  };

  uint32_t Kind = Ordinary;
  /// The first register of an ordinary argument or of constant data, the stack
  /// offset of a stack argument, or the slot of an image or sampler.
  uint32_t Location = 0;
  /// The constant register with the address of constant data. For images and
  /// samplers of kernels with device-side enqueue, another constant register.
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
  /// Adds \p Size bytes to the local memory of \p Kernel.
  void set_total_local_size(StringRef Kernel, unsigned Size) {
    TotalLocalSize[Kernel] += Size;
  }

  // These setters don't change a value that is set already.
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
  /// Returns all ones if \p Arg has no slot.
  unsigned getSubgroupUniformSlot(const Argument &Arg) const {
    auto It = SubgroupUniformSlots.find(&Arg);
    return It == SubgroupUniformSlots.end() ? ~0u : It->second;
  }

  /// Facts about the whole module that instruction selection needs for each
  /// function. Cached, since there can be thousands of functions.
  struct Overview {
    /// The number of arguments of all kernels before this one.
    DenseMap<const Function *, unsigned> FirstArgSerials;
    bool UsesPrintf = false;
  };
  const Overview &getOverview(const Module &M);

  /// Has to precede the calls of addParm() for the \p Count parameters of
  /// \p MF.
  void initFuncParmMap(const MachineFunction &MF, int Count);
  void addParm(ParmVal Parm, int NumComponents, ArgPassTypes PassType);
  /// Returns false if the module has no such parameter. \p Index has to be less
  /// than getNoOfParms(), or this may return a parameter of another function.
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
  Optional<Overview> CachedOverview;
  std::vector<ParmVal> Parms; ///< Of all functions, in order of selection.
  DenseMap<const MachineFunction *, Range> ParmRanges;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_KERNELRECORDS_H
