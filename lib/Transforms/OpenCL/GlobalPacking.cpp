//===- GlobalPacking.cpp - One address for many variables -----------------===//
//
// Every variable of program scope and every constant table takes constant
// registers for its address. Where a program has hundreds of them, they share
// one object in each address space. One that others point in front of gets an
// object with room there.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "Passes.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class GlobalPacking : public ModulePass {
public:
  static char ID;
  GlobalPacking() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
};
} // namespace

char GlobalPacking::ID;
INITIALIZE_PASS(GlobalPacking, "kgpu-global-packing",
                "One address for many variables", false, false)

ModulePass *llvm::createGlobalPackingPass() { return new GlobalPacking; }

static SmallVector<GlobalVariable *, 0> findVariables(Module &M,
                                                      unsigned AddressSpace) {
  SmallVector<GlobalVariable *, 0> Found;
  for (GlobalVariable &G : M.globals())
    if (G.getAddressSpace() == AddressSpace && G.hasInitializer() &&
        !G.use_empty())
      Found.push_back(&G);
  return Found;
}

/// A packed structure, so that every variable stands where its own alignment
/// wants it, with \p Room bytes in front of all.
static void join(Module &M, ArrayRef<GlobalVariable *> Variables,
                 uint64_t Room = 0) {
  const DataLayout &DL = M.getDataLayout();
  Type *Byte = Type::getInt8Ty(M.getContext());
  SmallVector<Constant *, 0> Parts;
  SmallVector<unsigned, 0> Indexes;
  uint64_t End = Room;
  if (Room)
    Parts.push_back(ConstantAggregateZero::get(ArrayType::get(Byte, Room)));
  Align Strictest;
  for (const GlobalVariable *G : Variables) {
    const Align Needed = DL.getPreferredAlign(G);
    Strictest = std::max(Strictest, Needed);
    if (const uint64_t Gap = offsetToAlignment(End, Needed))
      Parts.push_back(ConstantAggregateZero::get(ArrayType::get(Byte, Gap)));
    Indexes.push_back(Parts.size());
    Parts.push_back(const_cast<Constant *>(G->getInitializer()));
    End = alignTo(End, Needed) + DL.getTypeAllocSize(G->getValueType());
  }

  Constant *Values =
      ConstantStruct::getAnon(M.getContext(), Parts, /*Packed=*/true);
  const bool IsConstant = all_of(
      Variables, [](const GlobalVariable *G) { return G->isConstant(); });
  auto *Joined = new GlobalVariable(
      M, Values->getType(), IsConstant, GlobalValue::InternalLinkage, Values,
      "joined.variables", nullptr, GlobalValue::NotThreadLocal,
      Variables.front()->getAddressSpace());
  Joined->setAlignment(Strictest);
  Type *Int32 = Type::getInt32Ty(M.getContext());
  for (size_t I = 0; I != Variables.size(); ++I) {
    Constant *Path[] = {ConstantInt::get(Int32, 0),
                        ConstantInt::get(Int32, Indexes[I])};
    Variables[I]->replaceAllUsesWith(ConstantExpr::getInBoundsGetElementPtr(
        Values->getType(), Joined, Path));
    Variables[I]->eraseFromParent();
  }
}

using RoomInFront = MapVector<GlobalVariable *, uint64_t>;

/// Adds the variables that addresses in \p C lie in front of.
static void findRoom(const Constant &C, const DataLayout &DL,
                     RoomInFront &Room) {
  if (C.getType()->isPointerTy()) {
    APInt Distance(DL.getIndexTypeSizeInBits(C.getType()), 0);
    const Value *Base = C.stripAndAccumulateConstantOffsets(
        DL, Distance, /*AllowNonInbounds=*/true);
    if (const auto *G = dyn_cast<GlobalVariable>(Base)) {
      if (Distance.isNegative()) {
        uint64_t &Most = Room[const_cast<GlobalVariable *>(G)];
        Most = std::max(Most, (-Distance).getZExtValue());
      }
      return;
    }
  }
  for (const Use &Part : C.operands())
    findRoom(*cast<Constant>(Part), DL, Room);
}

/// People count elements from 1 by a pointer to the one in front of an array.
/// Where pointers have 64 bits, the runtime only adds distances without a sign.
static bool addRoomInFront(Module &M) {
  constexpr uint64_t Most = 1 << 16;
  const DataLayout &DL = M.getDataLayout();
  if (DL.getPointerSize(GLOBAL_ADDR_SPACE) != 8)
    return false;
  RoomInFront Room;
  for (const GlobalVariable &G : M.globals())
    if (G.hasInitializer())
      findRoom(*G.getInitializer(), DL, Room);
  Room.remove_if([](const auto &R) {
    return R.second > Most || !R.first->hasInitializer();
  });
  for (const auto &[G, Bytes] : Room)
    join(M, G, Bytes);
  return !Room.empty();
}

bool GlobalPacking::runOnModule(Module &M) {
  const bool HasRoom = addRoomInFront(M);
  // All chips have registers for that many addresses beside the arguments.
  constexpr size_t Enough = 96;
  const auto Global = findVariables(M, GLOBAL_ADDR_SPACE),
             Constant = findVariables(M, CONSTANT_ADDR_SPACE);
  if (Global.size() + Constant.size() <= Enough)
    return HasRoom;
  for (const auto &Variables : {Global, Constant})
    if (Variables.size() > 1)
      join(M, Variables);
  return true;
}
