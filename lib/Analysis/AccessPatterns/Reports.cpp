//===- Reports.cpp - Print reports of access patterns ---------------------===//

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
// Strides between work-items
//===----------------------------------------------------------------------===//

namespace {

class WorkItemStrides {
public:
  WorkItemStrides(const Function &F, ScalarEvolution &SE, bool PreferLocal);

  /// How the coordinates of \p A change if the ID in each dimension increases
  /// by 1.
  Distance get(const Access &A) const;

private:
  using Calls = ValueToSCEVMapTy;
  Optional<FloatSum> getStride(const Coordinate &Coord,
                               unsigned Dimension) const;
  bool dependsOn(const Coordinate &Coord, unsigned Dimension) const;

  ScalarEvolution &SE;
  /// For each dimension, the calls that return an ID, with that ID + 1.
  std::array<Calls, 2> Next;
};

} // namespace

WorkItemStrides::WorkItemStrides(const Function &F, ScalarEvolution &SE,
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

bool WorkItemStrides::dependsOn(const Coordinate &Coord,
                                unsigned Dimension) const {
  return Coord.Integer && SCEVExprContains(Coord.Integer, [&](const SCEV *S) {
           const auto *Unknown = dyn_cast<SCEVUnknown>(S);
           return Unknown && Next[Dimension].count(Unknown->getValue());
         });
}

Optional<FloatSum> WorkItemStrides::getStride(const Coordinate &Coord,
                                              unsigned Dimension) const {
  if (!Coord.Integer)
    return None;
  Calls Replacements = Next[Dimension];
  const Coordinate Moved{
      SCEVParameterRewriter::rewrite(Coord.Integer, SE, Replacements), None};
  return Moved.getDistance(Coord, SE);
}

Distance WorkItemStrides::get(const Access &A) const {
  const Coordinate X = A.Coords[0],
                   Y = A.Coords.size() > 1 ? A.Coords[1] : Coordinate();
  const auto Get = [&](unsigned Dimension) -> Optional<FloatSum> {
    // If both coordinates depend on the ID, reports the stride in Y.
    if (dependsOn(Y, Dimension))
      return getStride(Y, Dimension);
    if (Dimension == 0 || dependsOn(X, Dimension))
      return convertToElements(getStride(X, Dimension), A);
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
                           const WorkItemStrides &Steps) {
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
                         bool UseLocalIds, bool WithHints) const {
  const WorkItemStrides Steps(F, SE, UseLocalIds);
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

void AccessReport::printGlobal(raw_ostream &OS, bool UseLocalIds) const {
  print(OS, findGlobalAccesses(F, SE), UseLocalIds, /*WithHints=*/true);
}

void AccessReport::printLocal(raw_ostream &OS) const {
  print(OS, findLocalAccesses(F, SE), /*UseLocalIds=*/true,
        /*WithHints=*/false);
}
