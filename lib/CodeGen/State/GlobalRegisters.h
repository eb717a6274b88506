//===- GlobalRegisters.h - Record the registers of globals ------*- C++ -*-===//
//
// Work-item IDs, uniforms, and the inputs and outputs of shaders are globals in
// IR that have a register instead of an address. This class stores records for
// them: instruction selection creates these, register allocation adds the
// physical registers, and the encoder writes the symbols of the program object
// from them.
//
// The records are in a map by register, which is cleared before the next
// function is selected, and in a list for the whole module.
//
// A separate map contains the kernel arguments whose data may be promoted to
// constant registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_GLOBALREGISTERS_H
#define KCLC_CODEGEN_STATE_GLOBALREGISTERS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/Optional.h"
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
    // Special values of BasePhysReg.
    NotYetKnown = 0,
    NeverPhysical = 0xFFFFFFFF ///< For kinds that have no physical register.
  };

  uint64_t AllocationWord = 0; ///< Bits 0 to 19: first register slot.
  uint64_t RegisterWord = 0;   ///< Bits 18 to 21: mask of used components.
  const GlobalValue *Global = nullptr;
  uint32_t Kind = 0; ///< Symbol category of the allocation record.
  uint32_t BasePhysReg = NotYetKnown;
  uint32_t NumComponents = 0; ///< The number of registers.
  uint32_t Register = 0;      ///< Of the first component.
  bool ByReference = false;   ///< The register holds the address of the data.
  /// The slot of an input's first component, if the code determines it.
  Optional<uint32_t> Slot;
};

/// A kernel argument, and the constant registers to which the data that it
/// points to may have been promoted.
struct ArgVal {
  const Argument *Arg = nullptr;
  uint32_t NumWords = 0;
  bool Promoted = false;     ///< Literal lowering has assigned the registers.
  uint32_t ConstantBase = 0; ///< First component, if promoted.
  uint16_t KernelOrdinal = 0;
  uint16_t Serial = 0; ///< Index among the arguments of all kernels.
};

class GlobalRegisters {
public:
  using GregMap = DenseMap<unsigned, KGPUGregInfo>;

  /// Stores \p Info for \p Register and in the module's list, where it replaces
  /// an earlier record of the same global.
  void addGregInfotoGregMap(unsigned Register, const KGPUGregInfo &Info);
  /// Sets the physical register of a global, unless it has one.
  void addBasePhysRegtoGregMap(unsigned Register, unsigned PhysReg);
  void addBasePhysRegtoGregMap(const GlobalValue *G, unsigned PhysReg);
  /// Sets the slot of an input's first component.
  void setSlot(const GlobalValue &Input, uint32_t Slot);
  /// Clears the map by register, before the next function. Keeps the list.
  void clearMap() { ByRegister.clear(); }

  bool getGregInfofromGregMapWithVR(unsigned Register, KGPUGregInfo &Out) const;
  bool getGregInfofromGregMap(const GlobalValue *G, KGPUGregInfo &Out) const;
  const KGPUGregInfo *getGregListBegin() const { return List.begin(); }
  const KGPUGregInfo *getGregListEnd() const { return List.end(); }

  void addEntryToConstArgMap(unsigned Serial, const ArgVal &Value) {
    ConstArgs[Serial] = Value;
  }
  bool getEntryFromConstArgMap(unsigned Serial, ArgVal &Out) const;

  /// Size in bytes of the value of \p G; 0 for i1 and types without a size.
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
