//===- GlobalRegisters.h - Globals that live in registers -------*- C++ -*-===//
//
// Work-item values, shader inputs and outputs and uniforms are IR globals that
// live in a register for the whole of a kernel. Selection creates a record for
// each; allocation fills in where it landed; the program object lists them.
//
// A record exists twice: by register, for the function being compiled, and in
// a list, for the module.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_GLOBALREGISTERS_H
#define KCLC_CODEGEN_STATE_GLOBALREGISTERS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringRef.h"

namespace llvm {
class Argument;
class GlobalValue;
class GlobalVariable;
class Module;

namespace KGPU {

struct KGPUGregInfo {
  enum : uint32_t {
    NotYetKnown = 0,           ///< As base physical register.
    NeverPhysical = 0xFFFFFFFF ///< The same, for kinds that never get one.
  };

  uint64_t AllocationWord = 0; ///< Bits 0 to 19: first register slot.
  uint64_t RegisterWord = 0;   ///< Bits 18 to 21: mask of written components.
  const GlobalValue *Global = nullptr;
  uint32_t Kind = 0; ///< Symbol category of the allocation record.
  uint32_t BasePhysReg = NotYetKnown;
  uint32_t NumComponents = 0; ///< In 32-bit registers.
  uint32_t Register = 0;      ///< Virtual register of the first component.
  bool ByReference = false;   ///< The register holds the address of the data.
};

/// Where the value of a kernel argument sits in constant registers.
struct ArgVal {
  const Argument *Arg = nullptr;
  uint32_t NumWords = 0;
  bool Promoted = false;     ///< The literal lowering has placed it.
  uint32_t ConstantBase = 0; ///< First component; all ones: not assigned.
  uint16_t KernelOrdinal = 0;
  uint16_t Serial = 0; ///< Counts the arguments of all kernels of the module.
};

class GlobalRegisters {
public:
  using GregMap = DenseMap<unsigned, KGPUGregInfo>;

  /// Stores \p Info for \p Register and in the module's list, in place of an
  /// earlier record of the same global.
  void addGregInfotoGregMap(unsigned Register, const KGPUGregInfo &Info);
  /// Both leave a base register that is already known alone.
  void addBasePhysRegtoGregMap(unsigned Register, unsigned PhysReg);
  void addBasePhysRegtoGregMap(const GlobalValue *G, unsigned PhysReg);
  /// Forgets the registers of the last function; the list stays.
  void clearMap() { ByRegister.clear(); }

  bool getGregInfofromGregMapWithVR(unsigned Register, KGPUGregInfo &Out) const;
  bool getGregInfofromGregMap(const GlobalValue *G, KGPUGregInfo &Out) const;
  const KGPUGregInfo *getGregListBegin() const { return List.begin(); }
  const KGPUGregInfo *getGregListEnd() const { return List.end(); }

  void addEntryToConstArgMap(unsigned Serial, const ArgVal &Value) {
    ConstArgs[Serial] = Value;
  }
  bool getEntryFromConstArgMap(unsigned Serial, ArgVal &Out) const;

  /// Size in bytes of what \p G holds; 0 for types without a size.
  static uint64_t getGlobalValueSize(const GlobalVariable &G);
  static GlobalVariable *getGlobalVariable(Module &M, StringRef Name);

private:
  KGPUGregInfo *findInList(const GlobalValue *G);

  GregMap ByRegister;
  SmallVector<KGPUGregInfo, 32> List;
  DenseMap<const GlobalValue *, unsigned> PositionInList;
  DenseMap<unsigned, ArgVal> ConstArgs;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_GLOBALREGISTERS_H
