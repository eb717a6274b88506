//===- SSAReport.cpp - Report statistics about PHIs -----------------------===//

#include "Driver/Options/SSAReport.h"
#include "IR/Intrinsics/IntrinsicOperands.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Metadata/SymbolAllocInfo.h"
#include "Pipeline/KGPUPassConfig.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/Debug.h"
#include "llvm/Support/Format.h"

using namespace llvm;

static cl::opt<bool>
    Verbose("kgpu-verbose-prera-ssa-destruction", cl::Hidden,
            cl::desc("Vebose message for pre-RA SSA destruction"));

namespace {

/// PHI elimination copies the incoming values in the predecessors. A copy on a
/// critical edge needs a new block.
struct PHIStatistics {
  explicit PHIStatistics(const Module &M);

  unsigned CriticalEdges = 0, OtherEdges = 0;
  /// Copied vector elements, on critical and on other edges.
  unsigned CriticalCopies = 0, OtherCopies = 0;
  unsigned Incoming = 0;
  unsigned MaxPHIElements = 0; ///< The maximum for one block.
  unsigned IndexedAccesses = 0, MaxVectorSize = 0, CreatedVectors = 0;
  unsigned MaxConstantStores = 0; ///< The maximum for one block.
  unsigned SharedCompares = 0;
  bool WritesPHI = false, HasLimitation = false;

private:
  void count(const BasicBlock &Block);
  void countEdges(const Instruction &End);
  void countPHI(const PHINode &Phi);
  void countIndexed(const Value &Vector, const Value &Index);
  void countCall(const CallBase &Call);
};

} // namespace

static unsigned getNumElements(const Type *T) {
  const auto *Vector = dyn_cast<FixedVectorType>(T);
  return Vector ? Vector->getNumElements() : 1;
}

void PHIStatistics::countEdges(const Instruction &End) {
  for (unsigned N = 0; N != End.getNumSuccessors(); ++N)
    ++(isCriticalEdge(&End, N) ? CriticalEdges : OtherEdges);
}

void PHIStatistics::countPHI(const PHINode &Phi) {
  Incoming += Phi.getNumIncomingValues();
  for (const BasicBlock *Pred : Phi.blocks())
    (isCriticalEdge(Pred->getTerminator(), Phi.getParent()) ? CriticalCopies
                                                            : OtherCopies) +=
        getNumElements(Phi.getType());
}

void PHIStatistics::countIndexed(const Value &Vector, const Value &Index) {
  if (isa<Constant>(Index))
    return;
  const unsigned Size = getNumElements(Vector.getType());
  IndexedAccesses += Size;
  MaxVectorSize = std::max(MaxVectorSize, Size);
}

static bool isOutput(const Module &M, const Value &Address) {
  const NamedMDNode *Outputs = M.getNamedMetadata("kgpu.symbols.output");
  return Outputs && any_of(Outputs->operands(), [&](const MDNode *Output) {
           return KGPUSymbolAllocInfo::getVariable(*Output) ==
                  Address.stripPointerCasts();
         });
}

void PHIStatistics::countCall(const CallBase &Call) {
  const unsigned Id = KGPU::getIntrinsicID(Call);
  if (KGPU::isCreateMap(Id))
    CreatedVectors += getNumElements(Call.getType());
  HasLimitation |= Id == Intrinsic::kstr_barrier || Id == Intrinsic::kgpu_kill;
  if (Id == Intrinsic::kgpu_global_fset_reg ||
      Id == Intrinsic::kgpu_global_iset_reg)
    WritesPHI |=
        isa<PHINode>(Call.getArgOperand(KGPU::global_fset_reg::Data)) &&
        isOutput(*Call.getModule(), *Call.getArgOperand(0));
}

void PHIStatistics::count(const BasicBlock &Block) {
  unsigned PHIElements = 0, Stores = 0;
  for (const Instruction &I : Block) {
    HasLimitation |= isa<SwitchInst, FenceInst>(I);
    if (const auto *Phi = dyn_cast<PHINode>(&I)) {
      countPHI(*Phi);
      PHIElements += getNumElements(I.getType());
    } else if (isa<ExtractElementInst>(I)) {
      countIndexed(*I.getOperand(0), *I.getOperand(1));
    } else if (isa<InsertElementInst>(I)) {
      countIndexed(I, *I.getOperand(2));
    } else if (const auto *Call = dyn_cast<CallBase>(&I)) {
      countCall(*Call);
      Stores += KGPU::getIntrinsicID(I) == Intrinsic::kgpu_store_uav &&
                isa<Constant>(Call->getArgOperand(KGPU::store_uav::Data)) &&
                !isa<ConstantAggregateZero>(
                    Call->getArgOperand(KGPU::store_uav::Data));
    }
    SharedCompares += isa<CmpInst>(I) && !I.hasOneUse();
  }
  countEdges(*Block.getTerminator());
  MaxPHIElements = std::max(MaxPHIElements, PHIElements);
  MaxConstantStores = std::max(MaxConstantStores, Stores);
}

PHIStatistics::PHIStatistics(const Module &M) {
  for (const Function &F : M)
    for (const BasicBlock &Block : F)
      count(Block);
  HasLimitation |= WritesPHI;
}

static double getPercentage(unsigned Part, unsigned Rest) {
  return Part ? 100.0 * Part / (Part + Rest) : 0;
}

/// Whether the PHIs alone don't exceed the registers.
static bool isUnlikelyToSpill(const PHIStatistics &S) {
  const unsigned MaxIncoming = S.MaxVectorSize < 50
                                   ? (S.IndexedAccesses < 240 ? 183 : 160)
                                   : (S.IndexedAccesses < 350 ? 166 : 144);
  return S.MaxPHIElements <= 192 && S.IndexedAccesses <= 383 &&
         S.CreatedVectors <= 49 && S.Incoming < MaxIncoming;
}

static bool isLikelyToSpill(const PHIStatistics &S) {
  return (S.MaxPHIElements >= 69 &&
          (S.Incoming > 99 || S.IndexedAccesses > 197)) ||
         S.MaxConstantStores > 1839;
}

void KGPU::reportSSADestruction(const Module &M,
                                const CompileOptions &Options) {
  if (!Verbose)
    return;
  raw_ostream &OS = dbgs();
  OS << "Module: '" << M.getName() << "'";
  const SSADestruction Destruction = getSSADestruction(Options);
  if (Destruction == SSADestruction::Forced) {
    OS << " Enable Pre-RA SSA Destrcution (Forced)\n";
    return;
  }
  const PHIStatistics S(M);
  OS << " CriticalEdgePHIAccessCount: " << S.CriticalCopies
     << " NonCriticalEdgePHIAccessCount: " << S.OtherCopies
     << " PHIIncomingCount: " << S.Incoming
     << " CriticalEdgeCount: " << S.CriticalEdges
     << " NonCriticalEdgeCount: " << S.OtherEdges
     << format(" PHI CE Rate: %2.2f%%",
               getPercentage(S.CriticalCopies, S.OtherCopies))
     << format(" CE Rate: %2.2f%%",
               getPercentage(S.CriticalEdges, S.OtherEdges))
     << " TotalVectorCreated: " << S.CreatedVectors
     << " MaxPHIAccessCountPerBB: " << S.MaxPHIElements
     << " MaxVectorSize: " << S.MaxVectorSize
     << " MultiUseCompareCount: " << S.SharedCompares
     << " DynIdxAccessCount: " << S.IndexedAccesses
     << " HeuristicNoSpill: " << isUnlikelyToSpill(S)
     << " HeuristicProbablySpill: " << isLikelyToSpill(S)
     << " HasLimitation: " << S.HasLimitation
     << " HasPHIOutput: " << S.WritesPHI
     << (Destruction == SSADestruction::Early ? " Enable" : " Disable")
     << " Pre-RA SSA Destrcution\n";
}
