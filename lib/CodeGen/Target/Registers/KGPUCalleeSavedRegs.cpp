//===- KGPUCalleeSavedRegs.cpp - Callee-saved registers -------------------===//
//
// Determines which general registers a function preserves for its callers:
// those after the registers that may pass arguments and results. If the result
// is large, fewer are preserved.
//
// A large function needs many registers, and would have to save most of them.
// So large internal functions, and most of those with calls, preserve as few
// registers as functions with a large result (getNumReturnElements()).
//
// With the option enable-ipra, functions needn't preserve general registers.
// Callers can usually rely on registers that a callee doesn't use, too.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Target/Registers/RegisterBudget.h"
#include "CodeGen/Target/ValueTypes.h"
#include "IR/KernelQueries.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFunction.h"
#include <numeric>

using namespace llvm;

static constexpr unsigned NumComponents = 4 * 48;

namespace {
struct Convention {
  std::vector<MCPhysReg> List; ///< Terminated by 0.
  std::vector<uint32_t> Mask;
  std::string Name;
};

// All conventions, by register file mode and number of return elements. Created
// on demand, since most programs have no calls.
struct Conventions {
  Convention All[2][KGPU::MaxReturnWords + 1];
  Convention NonePreserved;
  std::vector<const uint32_t *> Masks;
  std::vector<const char *> Names;

  Conventions();
};
} // namespace

static std::pair<unsigned, unsigned> getFirstPreserved(bool SinglePool, int N) {
  if (SinglePool) {
    int Full = std::max(15, N + 8);
    return {Full, 2 * Full};
  }
  return {12 + std::max(0, N - 7), 8 + std::min(8, std::max(0, N - 8))};
}

static std::vector<MCPhysReg> makeList(bool SinglePool, unsigned N) {
  auto [Full, Half] = getFirstPreserved(SinglePool, N);
  std::vector<MCPhysReg> List;
  List.reserve(2 * NumComponents + 1);
  const auto Append = [&List](unsigned File, unsigned First) {
    const size_t Size = List.size();
    List.resize(Size + NumComponents - First);
    std::iota(List.begin() + Size, List.end(), File + First);
  };
  if (!SinglePool)
    // Most functions need no more than these, so they are first, in pairs.
    for (unsigned I = 0; I < 8; ++I) {
      if (12 + I >= Full)
        List.push_back(KGPU::R3_0 + I);
      if (8 + I >= Half)
        List.push_back(KGPU::HR2_0 + I);
    }
  Append(KGPU::R0_0, SinglePool ? Full : std::max(Full, 20u));
  Append(KGPU::HR0_0, SinglePool ? Half : std::max(Half, 16u));
  List.push_back(0);
  return List;
}

/// Returns the mask of a call that preserves full registers from component
/// \p Full on, and half registers from \p Half on.
static std::vector<uint32_t> makeMask(unsigned Full, unsigned Half) {
  std::vector<uint32_t> Mask((KGPU::NUM_TARGET_REGS + 31) / 32);
  auto Preserve = [&](unsigned First, unsigned End) {
    // Sets up to 32 bits at once, since most words are all ones.
    for (unsigned Reg = First; Reg < End;) {
      const unsigned Bits = std::min(32 - Reg % 32, End - Reg);
      Mask[Reg / 32] |= maskTrailingOnes<uint32_t>(Bits) << Reg % 32;
      Reg += Bits;
    }
  };
  Preserve(KGPU::R0_0 + Full, KGPU::R47_3 + 1);
  Preserve(KGPU::HR0_0 + Half, KGPU::HR47_3 + 1);
  Preserve(KGPU::C0_0, KGPU::HC0_3 + 1);
  Preserve(KGPU::XC0_0, KGPU::NUM_TARGET_REGS);
  return Mask;
}

static std::vector<uint32_t> makeConventionMask(bool SinglePool, unsigned N) {
  // For 22 and 23 elements callers only rely on the registers that functions
  // with 24 preserve.
  if (SinglePool && (N == 22 || N == 23))
    N = 24;
  auto [Full, Half] = getFirstPreserved(SinglePool, N);
  return makeMask(Full, Half);
}

Conventions::Conventions() {
  const auto Add = [&](Convention &C) {
    Masks.push_back(C.Mask.data());
    Names.push_back(C.Name.c_str());
  };
  for (bool SinglePool : {false, true})
    for (unsigned N = 0; N <= KGPU::MaxReturnWords; ++N) {
      Convention &C = All[SinglePool][N];
      C = {makeList(SinglePool, N), makeConventionMask(SinglePool, N),
           (SinglePool ? "CSR_SinglePool_" : "CSR_SplitPools_") +
               std::to_string(N)};
      Add(C);
    }
  NonePreserved = {{0}, makeMask(NumComponents, NumComponents), "CSR_None"};
  Add(NonePreserved);
}

static const Conventions &getConventions() {
  static const Conventions Tables;
  return Tables;
}

ArrayRef<const uint32_t *> KGPURegisterInfo::getRegMasks() const {
  return getConventions().Masks;
}

ArrayRef<const char *> KGPURegisterInfo::getRegMaskNames() const {
  return getConventions().Names;
}

static unsigned getNumResultWords(const Function &F,
                                  const KGPUTargetMachine &TM) {
  return KGPU::getNumElementsForVT(TM.getTargetLowering()->getValueType(
      F.getParent()->getDataLayout(), F.getReturnType(), true));
}

unsigned
KGPURegisterInfo::getNumReturnElements(const Function &F,
                                       const KGPUTargetMachine &TM) const {
  auto [Known, IsNew] = ReturnElements.try_emplace(&F);
  if (!IsNew)
    return Known->second;
  unsigned N = getNumResultWords(F, TM);
  unsigned Cost = 0;
  for (const BasicBlock &BB : F)
    for (const Instruction &I : BB) {
      if (isa<CallInst>(I)) {
        Cost += 50;
        break;
      }
      Cost += !I.getType()->isVoidTy();
    }
  return Known->second = N <= 16 && Cost > 50 ? 16 : N;
}

static const Convention &getConvention(const KGPURegisterInfo &TRI,
                                       const Function &F,
                                       KGPUTargetMachine &TM) {
  if (TM.Options.EnableIPRA)
    return getConventions().NonePreserved;
  unsigned N = 0;
  if (F.hasInternalLinkage())
    N = TRI.getNumReturnElements(F, TM);
  // The convention for 0 return elements also allows up to 7.
  else if (const unsigned Results = getNumResultWords(F, TM); Results > 7)
    N = Results;
  KCLC_ASSERT(N <= KGPU::MaxReturnWords && "return value size should <= 32");
  return getConventions().All[KGPU::tryEnableSinglePool(TM, *F.getParent())][N];
}

const MCPhysReg *
KGPURegisterInfo::getCalleeSavedRegs(const MachineFunction *MF) const {
  static constexpr MCPhysReg NoRegisters[] = {0};
  const Function &F = MF->getFunction();
  if (KGPU::isEntryFunction(F))
    return NoRegisters;
  return getConvention(*this, F, KGPUTargetMachine::get(*MF)).List.data();
}

const uint32_t *
KGPURegisterInfo::getCallPreservedMask(const Function &Callee,
                                       KGPUTargetMachine &TM) const {
  const auto Known = TM.PreservedRegisters.find(&Callee);
  if (Known != TM.PreservedRegisters.end())
    return Known->second.data();
  return getConvention(*this, Callee, TM).Mask.data();
}
