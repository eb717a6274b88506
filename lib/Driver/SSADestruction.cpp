//===- SSADestruction.cpp - When PHI nodes go before allocation -----------===//

#include "Driver/SSADestruction.h"
#include "Chip/TargetFeatures.h"
#include "IR/KGPUIntrinsics.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/Debug.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

// Decides whether PHI nodes should give way to copies before register allocation.
// shouldDestroySSA() first settles the cases that need no analysis: the force option, kernels, and
// modules with many outputs or inputs. Otherwise it builds Statistics, whose constructor walks the
// module once and does all the counting. The const methods derive rates and two independent spill
// estimates from these counts, which are then compared with fixed thresholds. The module isn't
// changed.
static cl::opt<bool> Enable("kgpu-enable-prera-ssa-destruction", cl::init(true),
                            cl::desc("Use pre-RA SSA destruction heuristic"));
// Takes precedence over all other conditions, including the shader type.
static cl::opt<bool> Force("kgpu-force-prera-ssa-destruction",
                           cl::desc("Force Use pre-RA SSA destruction"));
static cl::opt<bool>
    Verbose("kgpu-verbose-prera-ssa-destruction",
            cl::desc("Vebose message for pre-RA SSA destruction"));

namespace {

/// Edges, or values that cross them.
struct EdgeCounts {
  // Both counters have to use the same unit, or rate() has no meaning.
  unsigned Critical = 0, NonCritical = 0;

  void add(bool IsCritical, unsigned Count) {
    (IsCritical ? Critical : NonCritical) += Count;
  }
  double rate() const {
    // Without any edges the rate is 0, which avoids a division by zero and fails each test for a
    // minimum rate. 3 critical and 1 other edge give 0.75.
    unsigned Sum = Critical + NonCritical;
    return Sum ? double(Critical) / Sum : 0;
  }
};

class Statistics {
public:
  explicit Statistics(const Module &M);

  void print(raw_ostream &OS) const;

  /// Whether the copies for PHI nodes will probably fit into registers.
  bool noSpill() const;
  /// Whether registers will probably spill anyway.
  bool probablySpills() const;

  // Edges counts each edge once; PHIAccesses counts the elements that PHI nodes pass over them.
  EdgeCounts Edges, PHIAccesses;
  unsigned PHIIncoming = 0;
  unsigned MaxPHIAccessesPerBlock = 0;
  unsigned DynamicAccesses = 0; ///< elements of vectors with a variable index
  // Only covers vectors with a variable index, as addVectorAccess() skips the others.
  unsigned MaxVectorSize = 0;
  unsigned VectorsCreated = 0; ///< elements
  // Counts each compare that doesn't have exactly one use, so an unused one as well.
  unsigned MultiUseCompares = 0;
  unsigned MaxStoresPerBlock = 0;
  /// Something whose order with copies matters.
  bool HasLimitation = false;
  // Also sets HasLimitation once the walk is complete.
  bool HasPHIOutput = false;

private:
  void add(const PHINode &Phi, unsigned &AccessesOfBlock);
  void addVectorAccess(const Value &Index, const Type &Vector);
  void addCall(const CallInst &Call, unsigned Id, unsigned &StoresOfBlock);
  bool writesPHIToOutput(const CallInst &Call) const;

  const Module &M;
};

} // namespace

// Types other than fixed vectors count as one element.
static unsigned getWidth(const Type &T) {
  auto *Vector = dyn_cast<FixedVectorType>(&T);
  return Vector ? Vector->getNumElements() : 1;
}

// A PHI of four elements with three incoming values adds 3 to PHIIncoming and 4 to the block, but
// 12 to PHIAccesses, since each edge needs its own copies. An edge is critical if its source has
// several successors and its target several predecessors.
void Statistics::add(const PHINode &Phi, unsigned &AccessesOfBlock) {
  const unsigned Width = getWidth(*Phi.getType());
  PHIIncoming += Phi.getNumIncomingValues();
  AccessesOfBlock += Width;
  for (const BasicBlock *Incoming : Phi.blocks())
    PHIAccesses.add(isCriticalEdge(Incoming->getTerminator(), Phi.getParent()),
                    Width);
}

void Statistics::addVectorAccess(const Value &Index, const Type &Vector) {
  // A constant index selects a known element. A variable one may reach any of them, so the whole
  // width counts.
  if (isa<ConstantInt>(Index))
    return;
  DynamicAccesses += getWidth(Vector);
  MaxVectorSize = std::max(MaxVectorSize, getWidth(Vector));
}

bool Statistics::writesPHIToOutput(const CallInst &Call) const {
  // Only recognizes an address that is a constant expression directly on the global, which is
  // compared with the first operand of each output symbol.
  auto *Address = dyn_cast<ConstantExpr>(Call.getArgOperand(0));
  const NamedMDNode *Outputs = M.getNamedMetadata("kgpu.symbols.output");
  if (!Address || !Outputs || !isa<PHINode>(Call.getArgOperand(1)))
    return false;
  const Value *Global = Address->getOperand(0);
  return any_of(Outputs->operands(), [&](const MDNode *Symbol) {
    // Symbols without operands, or whose first operand is null or no value, don't match.
    auto *Value = Symbol->getNumOperands()
                      ? dyn_cast_or_null<ValueAsMetadata>(Symbol->getOperand(0))
                      : nullptr;
    return Value && Value->getValue() == Global;
  });
}

void Statistics::addCall(const CallInst &Call, unsigned Id,
                         unsigned &StoresOfBlock) {
  if (KGPU::isCreateMap(Id)) {
    VectorsCreated += getWidth(*Call.getType());
    return;
  }
  switch (Id) {
  case Intrinsic::kstr_barrier:
  case Intrinsic::kgpu_kill:
    HasLimitation = true;
    break;
  case Intrinsic::kgpu_global_fset_reg:
  case Intrinsic::kgpu_global_iset_reg:
    HasPHIOutput |= writesPHIToOutput(Call);
    break;
  case Intrinsic::kgpu_store_uav: {
    const Value *Stored = Call.getArgOperand(4);
    // Only counts stores of constants. The exception covers zeros of vector and aggregate types,
    // so a scalar zero counts.
    StoresOfBlock +=
        isa<Constant>(Stored) && !isa<ConstantAggregateZero>(Stored);
    break;
  }
  }
}

Statistics::Statistics(const Module &M) : M(M) {
  for (const Function &F : M)
    for (const BasicBlock &Block : F) {
      // Start again for each block, because only the maximum over the blocks is kept.
      unsigned PHIs = 0, Stores = 0;
      for (const Instruction &I : Block) {
        if (auto *Phi = dyn_cast<PHINode>(&I))
          add(*Phi, PHIs);
        else if (auto *Extract = dyn_cast<ExtractElementInst>(&I))
          addVectorAccess(*Extract->getIndexOperand(),
                          *Extract->getVectorOperandType());
        else if (isa<InsertElementInst>(I))
          addVectorAccess(*I.getOperand(2), *I.getType());
        else if (isa<CmpInst>(I))
          MultiUseCompares += !I.hasOneUse();
        else if (unsigned Id = KGPU::getIntrinsicID(I))
          addCall(cast<CallInst>(I), Id, Stores);
        // Outside the chain above, since neither a switch nor a fence belongs to its cases.
        HasLimitation |= isa<SwitchInst, FenceInst>(I);
      }
      const Instruction *End = Block.getTerminator();
      // Goes by successor index, so two switch cases with the same target count as two edges.
      for (unsigned I = 0; I != End->getNumSuccessors(); ++I)
        Edges.add(isCriticalEdge(End, I), 1);
      MaxPHIAccessesPerBlock = std::max(MaxPHIAccessesPerBlock, PHIs);
      MaxStoresPerBlock = std::max(MaxStoresPerBlock, Stores);
    }
  HasLimitation |= HasPHIOutput;
}

bool Statistics::noSpill() const {
  // Larger vectors and more dynamic accesses lower the limit. With a maximum size of 16 and 100
  // accesses it is 183, so 182 incoming values pass and 183 don't.
  const unsigned Limit = MaxVectorSize < 50
                             ? (DynamicAccesses < 240 ? 183 : 160)
                             : (DynamicAccesses < 350 ? 166 : 144);
  return MaxPHIAccessesPerBlock <= 192 && DynamicAccesses <= 383 &&
         VectorsCreated <= 49 && PHIIncoming < Limit;
}

// Not the opposite of noSpill(): with 100 accesses in a block, 120 incoming values and all else 0,
// both return true. Callers therefore have to check both.
bool Statistics::probablySpills() const {
  return (MaxPHIAccessesPerBlock >= 69 &&
          (PHIIncoming > 99 || DynamicAccesses > 197)) ||
         MaxStoresPerBlock > 1839;
}

void Statistics::print(raw_ostream &OS) const {
  OS << " CriticalEdgePHIAccessCount: " << PHIAccesses.Critical
     << " NonCriticalEdgePHIAccessCount: " << PHIAccesses.NonCritical
     << " PHIIncomingCount: " << PHIIncoming
     << " CriticalEdgeCount: " << Edges.Critical
     << " NonCriticalEdgeCount: " << Edges.NonCritical
     << format(" PHI CE Rate: %2.2f%%", PHIAccesses.rate() * 100)
     << format(" CE Rate: %2.2f%%", Edges.rate() * 100)
     << " TotalVectorCreated: " << VectorsCreated
     << " MaxPHIAccessCountPerBB: " << MaxPHIAccessesPerBlock
     << " MaxVectorSize: " << MaxVectorSize
     << " MultiUseCompareCount: " << MultiUseCompares
     << " DynIdxAccessCount: " << DynamicAccesses
     << " HeuristicNoSpill: " << noSpill()
     << " HeuristicProbablySpill: " << probablySpills()
     << " HasLimitation: " << HasLimitation
     << " HasPHIOutput: " << HasPHIOutput;
}

bool llvm::shouldDestroySSA(const Module &M, LLVM_Shader_Type Type) {
  // Without the option, the output goes to a stream that discards it, so the code below needs no
  // conditions.
  raw_ostream &Debug = Verbose ? dbgs() : nulls();
  Debug << "Module: '" << M.getName() << "'";
  auto Decide = [&](bool Destroy, const char *Reason) {
    Debug << (Destroy ? " Enable" : " Disable") << " Pre-RA SSA Destrcution"
          << Reason << '\n';
    return Destroy;
  };
  auto CountSymbols = [&](const char *List) {
    const NamedMDNode *Symbols = M.getNamedMetadata(List);
    // A module without the list has no such symbols.
    return Symbols ? Symbols->getNumOperands() : 0;
  };
  if (Force)
    return Decide(true, " (Forced)");
  if (Type == Shader_Kernel)
    return Decide(false, " (CS)");
  // 32 outputs still pass, whereas 28 inputs are already too many.
  if (CountSymbols("kgpu.symbols.output") > 32)
    return Decide(false, " (Number of Outputs > 32)");
  if (CountSymbols("kgpu.symbols.input") >= 28)
    return Decide(false, " (Number of Inputs >= 28)");

  const Statistics S(M);
  // Precedes the decision, so that the log has the numbers for either result.
  S.print(Debug);
  // All conditions have to hold. With 4 critical PHI accesses, for example, 9 others give a rate
  // of 0.31, which passes, but 10 give 0.29, which doesn't.
  if (getTargetFeatureFlag(KF_WIDE_RELATIVE_OFFSET) && Enable &&
      !S.HasLimitation && S.MultiUseCompares <= 5 &&
      S.PHIAccesses.Critical >= 4 && S.PHIAccesses.rate() > 0.3 &&
      S.Edges.rate() > 0.1 && S.Edges.Critical >= 2 && S.noSpill() &&
      !S.probablySpills())
    return Decide(true, "");
  if (S.DynamicAccesses >= 768 && S.PHIAccesses.Critical >= 591 &&
      S.MaxPHIAccessesPerBlock >= 131 && S.MaxVectorSize <= 49 &&
      !S.HasLimitation && !S.probablySpills())
    return Decide(true, " for Workaround");
  return Decide(false, "");
}
