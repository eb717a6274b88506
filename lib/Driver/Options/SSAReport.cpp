//===- SSAReport.cpp - What joins of values cost the allocator ------------===//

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

/// Joins copy their values at the ends of blocks. On critical edges that takes
/// a block of its own.
struct JoinStatistics {
  explicit JoinStatistics(const Module &M);

  unsigned CriticalEdges = 0, OtherEdges = 0;
  unsigned CriticalJoins = 0, OtherJoins = 0; ///< elements that they copy
  unsigned Incoming = 0;
  unsigned MostJoins = 0; ///< elements, in one block
  unsigned IndexedAccesses = 0, LargestVector = 0, CreatedVectors = 0;
  unsigned MostStores = 0; ///< of constants, in one block
  unsigned SharedCompares = 0;
  bool WritesJoin = false, HasLimitation = false;

private:
  void count(const BasicBlock &Block);
  void countEdges(const Instruction &End);
  void countJoin(const PHINode &Phi);
  void countIndexed(const Value &Vector, const Value &Index);
  void countCall(const CallBase &Call);
};

} // namespace

static unsigned getNumElements(const Type *T) {
  const auto *Vector = dyn_cast<FixedVectorType>(T);
  return Vector ? Vector->getNumElements() : 1;
}

void JoinStatistics::countEdges(const Instruction &End) {
  for (unsigned N = 0; N != End.getNumSuccessors(); ++N)
    ++(isCriticalEdge(&End, N) ? CriticalEdges : OtherEdges);
}

void JoinStatistics::countJoin(const PHINode &Phi) {
  Incoming += Phi.getNumIncomingValues();
  for (const BasicBlock *Before : Phi.blocks())
    (isCriticalEdge(Before->getTerminator(), Phi.getParent()) ? CriticalJoins
                                                              : OtherJoins) +=
        getNumElements(Phi.getType());
}

void JoinStatistics::countIndexed(const Value &Vector, const Value &Index) {
  if (isa<Constant>(Index))
    return;
  const unsigned Size = getNumElements(Vector.getType());
  IndexedAccesses += Size;
  LargestVector = std::max(LargestVector, Size);
}

static bool isOutput(const Module &M, const Value &Address) {
  const NamedMDNode *Outputs = M.getNamedMetadata("kgpu.symbols.output");
  return Outputs && any_of(Outputs->operands(), [&](const MDNode *Output) {
           return KGPUSymbolAllocInfo::getVariable(*Output) ==
                  Address.stripPointerCasts();
         });
}

void JoinStatistics::countCall(const CallBase &Call) {
  const unsigned Id = KGPU::getIntrinsicID(Call);
  if (KGPU::isCreateMap(Id))
    CreatedVectors += getNumElements(Call.getType());
  HasLimitation |= Id == Intrinsic::kstr_barrier || Id == Intrinsic::kgpu_kill;
  if (Id == Intrinsic::kgpu_global_fset_reg ||
      Id == Intrinsic::kgpu_global_iset_reg)
    WritesJoin |=
        isa<PHINode>(Call.getArgOperand(KGPU::global_fset_reg::Data)) &&
        isOutput(*Call.getModule(), *Call.getArgOperand(0));
}

void JoinStatistics::count(const BasicBlock &Block) {
  unsigned Joins = 0, Stores = 0;
  for (const Instruction &I : Block) {
    HasLimitation |= isa<SwitchInst, FenceInst>(I);
    if (const auto *Phi = dyn_cast<PHINode>(&I)) {
      countJoin(*Phi);
      Joins += getNumElements(I.getType());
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
  MostJoins = std::max(MostJoins, Joins);
  MostStores = std::max(MostStores, Stores);
}

JoinStatistics::JoinStatistics(const Module &M) {
  for (const Function &F : M)
    for (const BasicBlock &Block : F)
      count(Block);
  HasLimitation |= WritesJoin;
}

static double getPercentage(unsigned Part, unsigned Rest) {
  return Part ? 100.0 * Part / (Part + Rest) : 0;
}

/// Whether the joins alone hardly fill the registers.
static bool fitsProbably(const JoinStatistics &S) {
  const unsigned MostIncoming = S.LargestVector < 50
                                    ? (S.IndexedAccesses < 240 ? 183 : 160)
                                    : (S.IndexedAccesses < 350 ? 166 : 144);
  return S.MostJoins <= 192 && S.IndexedAccesses <= 383 &&
         S.CreatedVectors <= 49 && S.Incoming < MostIncoming;
}

static bool spillsProbably(const JoinStatistics &S) {
  return (S.MostJoins >= 69 && (S.Incoming > 99 || S.IndexedAccesses > 197)) ||
         S.MostStores > 1839;
}

void KGPU::reportSSADestruction(const Module &M,
                                const CompileOptions &Options) {
  if (!Verbose)
    return;
  raw_ostream &OS = dbgs();
  OS << "Module: '" << M.getName() << "'";
  const SSADestruction Exit = getSSADestruction(Options);
  if (Exit == SSADestruction::Forced) {
    OS << " Enable Pre-RA SSA Destrcution (Forced)\n";
    return;
  }
  const JoinStatistics S(M);
  OS << " CriticalEdgePHIAccessCount: " << S.CriticalJoins
     << " NonCriticalEdgePHIAccessCount: " << S.OtherJoins
     << " PHIIncomingCount: " << S.Incoming
     << " CriticalEdgeCount: " << S.CriticalEdges
     << " NonCriticalEdgeCount: " << S.OtherEdges
     << format(" PHI CE Rate: %2.2f%%",
               getPercentage(S.CriticalJoins, S.OtherJoins))
     << format(" CE Rate: %2.2f%%",
               getPercentage(S.CriticalEdges, S.OtherEdges))
     << " TotalVectorCreated: " << S.CreatedVectors
     << " MaxPHIAccessCountPerBB: " << S.MostJoins
     << " MaxVectorSize: " << S.LargestVector
     << " MultiUseCompareCount: " << S.SharedCompares
     << " DynIdxAccessCount: " << S.IndexedAccesses
     << " HeuristicNoSpill: " << fitsProbably(S)
     << " HeuristicProbablySpill: " << spillsProbably(S)
     << " HasLimitation: " << S.HasLimitation
     << " HasPHIOutput: " << S.WritesJoin
     << (Exit == SSADestruction::Early ? " Enable" : " Disable")
     << " Pre-RA SSA Destrcution\n";
}
