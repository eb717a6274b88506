//===- Reports.cpp - What each block does to its buffers ------------------===//

#include "Analysis/AccessPatterns/Reports.h"
#include "Analysis/AccessPatterns/Hints.h"
#include "Analysis/AccessPatterns/Shapes.h"
#include "Analysis/AccessPatterns/Texts.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

//===----------------------------------------------------------------------===//
// From one work-item to the next
//===----------------------------------------------------------------------===//

namespace {

class WorkItemSteps {
public:
  WorkItemSteps(const Function &F, ScalarEvolution &SE, bool PreferLocal);

  /// How the coordinates of \p A change with the next id of each dimension.
  Distance get(const Access &A) const;

private:
  using Calls = ValueToSCEVMapTy;
  Optional<FloatSum> getStep(const Coordinate &Place, unsigned Dimension) const;
  bool dependsOn(const Coordinate &Place, unsigned Dimension) const;

  ScalarEvolution &SE;
  /// The calls that ask for an id, with the next id.
  std::array<Calls, 2> Next;
};

} // namespace

WorkItemSteps::WorkItemSteps(const Function &F, ScalarEvolution &SE,
                             bool PreferLocal)
    : SE(SE) {
  std::array<Calls, 2> Local, Global;
  for (const Instruction &I : instructions(F)) {
    const unsigned Id = getIntrinsicID(I);
    if (Id != Intrinsic::opencl_get_local_id &&
        Id != Intrinsic::opencl_get_global_id)
      continue;
    const auto *Dimension = dyn_cast<ConstantInt>(I.getOperand(0));
    if (!Dimension || Dimension->getValue().ugt(1))
      continue;
    const SCEV *Current = SE.getSCEV(const_cast<Instruction *>(&I));
    (Id == Intrinsic::opencl_get_local_id
         ? Local
         : Global)[Dimension->getZExtValue()][&I] =
        SE.getAddExpr(Current, SE.getOne(I.getType()));
  }
  for (const unsigned D : {0, 1})
    Next[D] = Global[D].empty() || (PreferLocal && !Local[D].empty())
                  ? Local[D]
                  : Global[D];
}

bool WorkItemSteps::dependsOn(const Coordinate &Place,
                              unsigned Dimension) const {
  return Place.Integer && SCEVExprContains(Place.Integer, [&](const SCEV *S) {
           const auto *Unknown = dyn_cast<SCEVUnknown>(S);
           return Unknown && Next[Dimension].count(Unknown->getValue());
         });
}

Optional<FloatSum> WorkItemSteps::getStep(const Coordinate &Place,
                                          unsigned Dimension) const {
  if (!Place.Integer)
    return None;
  Calls Replacements = Next[Dimension];
  const Coordinate Moved{
      SCEVParameterRewriter::rewrite(Place.Integer, SE, Replacements), None};
  return Moved.getDistance(Place, SE);
}

Distance WorkItemSteps::get(const Access &A) const {
  const Coordinate X = A.Place[0],
                   Y = A.Place.size() > 1 ? A.Place[1] : Coordinate();
  const auto Get = [&](unsigned Dimension) -> Optional<FloatSum> {
    // Where both move, Y tells more.
    if (dependsOn(Y, Dimension))
      return getStep(Y, Dimension);
    if (Dimension == 0 || dependsOn(X, Dimension))
      return getElements(getStep(X, Dimension), A);
    return FloatSum();
  };
  return {Get(0), Get(1)};
}

//===----------------------------------------------------------------------===//
// Tables
//===----------------------------------------------------------------------===//

static std::string getBufferName(const Value &Buffer) {
  std::string Name = ValueToString(&Buffer);
  if (!Name.empty())
    return Name;
  raw_string_ostream(Name) << Buffer;
  return Name;
}

static void printDistances(raw_ostream &OS, const Value &Buffer,
                           AccessGroup Group, ScalarEvolution &SE,
                           const WorkItemSteps &Steps) {
  OS << getBufferName(Buffer) << ",X,Y,WG-X,WG-Y\n";
  const auto PrintSteps = [&](const Access &A) {
    const auto [X, Y] = Steps.get(A);
    OS << ',' << getText(X, SE) << ',' << getText(Y, SE) << '\n';
  };
  OS << "Access 0,-,-";
  PrintSteps(*Group[0]);
  for (unsigned N = 1; N != Group.size(); ++N) {
    OS << "Access " << N << "-Access " << N - 1;
    const auto [X, Y] = getDistance(*Group[N], *Group[N - 1], SE);
    if (!X) {
      OS << ",Not Analyzable Coordinate X,N/A,N/A,N/A\n";
      continue;
    }
    OS << ',' << getText(X, SE) << ',' << (Y ? getText(Y, SE) : "");
    PrintSteps(*Group[N]);
  }
}

void AccessReport::print(raw_ostream &OS, const AccessLists &Accesses,
                         bool StepLocalIds, bool WithHints) const {
  const WorkItemSteps Steps(F, SE, StepLocalIds);
  MapVector<
      const BasicBlock *,
      SmallVector<std::pair<const Value *, SmallVector<const Access *, 8>>, 4>>
      Blocks;
  for (const auto &[Buffer, List] : Accesses)
    for (auto &[Block, Group] : groupByBlock(List))
      Blocks[Block].push_back({Buffer, Group});
  for (const auto &[Block, Buffers] : Blocks) {
    for (const auto &[Buffer, Group] : Buffers)
      printDistances(OS, *Buffer, Group, SE, Steps);
    OS << "Buffer,Access Shape,Explanation\n";
    for (const auto &[Buffer, Group] : Buffers) {
      std::string Explanation;
      const AccessShape Shape = findShape(Group, SE, LI, Explanation);
      OS << getBufferName(*Buffer) << ',' << Group.size() << ','
         << getName(Shape) << ',' << Explanation << '\n';
    }
    if (!WithHints)
      continue;
    OS << "Buffer,Locality Improvement Hint\n";
    for (const auto &[Buffer, Group] : Buffers) {
      OS << getBufferName(*Buffer) << ',';
      printHints(OS, Group, SE);
      OS << '\n';
    }
  }
}

void AccessReport::printGlobal(raw_ostream &OS, bool StepLocalIds) const {
  print(OS, findGlobalAccesses(F, SE), StepLocalIds, /*WithHints=*/true);
}

void AccessReport::printLocal(raw_ostream &OS) const {
  print(OS, findLocalAccesses(F, SE), /*StepLocalIds=*/true,
        /*WithHints=*/false);
}
